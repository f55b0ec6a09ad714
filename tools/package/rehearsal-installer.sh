# Does on Linux what the Windows installer does, in the same steps and with the same answers.
for argument; do
  case $argument in /D=*) folder=${argument#/D=} ;; esac
done
incoming=$folder/$INCOMING outgoing=$folder/$OUTGOING
exists() { [ -e "$1" ] || [ -L "$1" ]; }

move_entries() { # from, to
  printf '%s\n' "$ENTRIES" | while IFS= read -r entry; do
    if exists "$1/$entry"; then mv -T -- "$1/$entry" "$2/$entry" || exit 1; fi
  done
}

bring_back() {
  mkdir -p "$incoming"
  printf '%s\n' "$ENTRIES" | while IFS= read -r entry; do
    if [ "$has_room" ] || exists "$outgoing/$entry"; then mv -T -- "$folder/$entry" "$incoming/$entry"; fi
    mv -T -- "$outgoing/$entry" "$folder/$entry"
  done 2>/dev/null
  rm -rf -- "$incoming"
  rmdir -- "$outgoing" "$folder" 2>/dev/null
}

fail() {
  printf '%s\n' "$1" >&2
  if exists "$incoming" || exists "$outgoing"; then bring_back; fi
  exit 2
}

has_room=
mkdir -p "$folder" || exit 2
if ! exists "$folder/$PROGRAM" && ! exists "$folder/$UNINSTALLER" && ! exists "$incoming" && ! exists "$outgoing"; then
  printf '%s\n' "$ENTRIES" | while IFS= read -r entry; do ! exists "$folder/$entry" || exit 1; done ||
    fail 'The folder holds something else.'
fi
if exists "$folder/$PROGRAM"; then (: >>"$folder/$PROGRAM") 2>/dev/null || fail 'The program runs.'; fi
bring_back
mkdir -p "$incoming" "$outgoing"
tail -c "+$START" -- "$0" | tar -xz -C "$incoming" || fail 'The files could not be unpacked.'
move_entries "$folder" "$outgoing" || fail 'An old file could not be moved.'
has_room=yes
move_entries "$incoming" "$folder" || fail 'A new file could not be moved.'
# The old version, whose removal may be cut off, must not be taken for one that is to come back.
rm -rf -- "$incoming" && mv -T -- "$outgoing" "$incoming" && rm -rf -- "$incoming"
exit 0
