; Installs the program for the user alone. It touches only the program's own entries: the user's canvases may lie beside
; them. The new entries are unpacked first. Then the old ones make room, and come back if anything fails.
;
; installers.ts gives OUTPUT, FOLDER, ICON, VERSION, PROGRAM, UNINSTALLER, INCOMING, OUTGOING and the macro EachEntry.

Target amd64-unicode
!include LogicLib.nsh
!include MUI2.nsh

!define REGISTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\TessaryHub"
!define TRIES 20
!define TRY_MS 500

Name "Tessary Hub"
BrandingText " "
OutFile "${OUTPUT}"
RequestExecutionLevel user
InstallDir "$LOCALAPPDATA\Programs\Tessary Hub"
InstallDirRegKey HKCU "${REGISTRY}" "InstallLocation"
ManifestDPIAware true
SetCompressor zlib
; Otherwise a locked file is skipped, and the installation is called a success.
AllowSkipFiles off

VIProductVersion "${VERSION}.0"
VIAddVersionKey /LANG=2052 "ProductName" "Tessary Hub"
VIAddVersionKey /LANG=2052 "FileDescription" "Tessary Hub"
VIAddVersionKey /LANG=2052 "FileVersion" "${VERSION}"
VIAddVersionKey /LANG=2052 "ProductVersion" "${VERSION}"
VIAddVersionKey /LANG=2052 "LegalCopyright" ""

!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_PAGE_CUSTOMFUNCTION_LEAVE CheckChosenFolder
!insertmacro MUI_PAGE_DIRECTORY
!insertmacro MUI_PAGE_INSTFILES
!define MUI_FINISHPAGE_RUN "$INSTDIR\${PROGRAM}"
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE "SimpChinese"

; All old entries have made room, so whatever has their names is new.
Var HasRoom

!macro NoteEntry ENTRY
  ${If} ${FileExists} "$INSTDIR\${ENTRY}"
    StrCpy $R0 "taken"
  ${EndIf}
!macroend

!macro MakeRoom ENTRY
  ${If} $R0 == ""
  ${AndIf} ${FileExists} "$INSTDIR\${ENTRY}"
    StrCpy $R1 "$INSTDIR\${ENTRY}"
    StrCpy $R2 "$INSTDIR\${OUTGOING}\${ENTRY}"
    Call ${UN}Move
  ${EndIf}
!macroend

!macro BringIn ENTRY
  ${If} $R0 == ""
  ${AndIf} ${FileExists} "$INSTDIR\${INCOMING}\${ENTRY}"
    StrCpy $R1 "$INSTDIR\${INCOMING}\${ENTRY}"
    StrCpy $R2 "$INSTDIR\${ENTRY}"
    Call Move
  ${EndIf}
!macroend

!macro BringBack ENTRY
  ${If} $HasRoom == "yes"
  ${OrIf} ${FileExists} "$INSTDIR\${OUTGOING}\${ENTRY}"
    StrCpy $R1 "$INSTDIR\${ENTRY}"
    StrCpy $R2 "$INSTDIR\${INCOMING}\${ENTRY}"
    Call ${UN}MoveIfThere
  ${EndIf}
  StrCpy $R1 "$INSTDIR\${OUTGOING}\${ENTRY}"
  StrCpy $R2 "$INSTDIR\${ENTRY}"
  Call ${UN}MoveIfThere
!macroend

!macro SharedFunctions
  ; From $R1 to $R2. A scanner, or a process that is just ending, may hold a file for a moment. $R0 tells a failure.
  Function ${UN}Move
    ${For} $R3 1 ${TRIES}
      ClearErrors
      Rename "$R1" "$R2"
      ${IfNot} ${Errors}
        Return
      ${EndIf}
      Sleep ${TRY_MS}
    ${Next}
    StrCpy $R0 "locked"
  FunctionEnd

  Function ${UN}MoveIfThere
    ${If} ${FileExists} "$R1"
      Call ${UN}Move
    ${EndIf}
  FunctionEnd

  ; A running program could be moved, but its next start of a part would meet another version. $R0 tells it.
  Function ${UN}WaitForProgram
    StrCpy $R0 ""
    ${IfNot} ${FileExists} "$INSTDIR\${PROGRAM}"
      Return
    ${EndIf}
    again:
    ${For} $R3 1 ${TRIES}
      ClearErrors
      FileOpen $R1 "$INSTDIR\${PROGRAM}" a
      ${IfNot} ${Errors}
        FileClose $R1
        Return
      ${EndIf}
      Sleep ${TRY_MS}
      ${IfNot} ${Silent}
        ${Break}
      ${EndIf}
    ${Next}
    MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "Tessary Hub 正在运行。请先从托盘图标退出它，然后重试。" /SD IDCANCEL IDRETRY again
    StrCpy $R0 "running"
  FunctionEnd

  ; The old version, whose removal may be cut off, must not be taken for one that is to come back.
  Function ${UN}RemoveOutgoing
    RMDir /r "$INSTDIR\${INCOMING}"
    StrCpy $R1 "$INSTDIR\${OUTGOING}"
    StrCpy $R2 "$INSTDIR\${INCOMING}"
    Call ${UN}Move
    RMDir /r "$INSTDIR\${INCOMING}"
  FunctionEnd

  ; Everything as it was before.
  Function ${UN}BringAllBack
    CreateDirectory "$INSTDIR\${INCOMING}"
    !insertmacro EachEntry BringBack
    StrCpy $HasRoom ""
    RMDir /r "$INSTDIR\${INCOMING}"
    RMDir "$INSTDIR\${OUTGOING}"
  FunctionEnd
!macroend

!define UN ""
!insertmacro SharedFunctions
!undef UN
!define UN "un."
!insertmacro SharedFunctions
!undef UN
!define UN ""

; Names that many folders have, like "node_modules", are only ours beside a name that nothing else has. $R0 tells others'.
Function CheckFolder
  StrCpy $R0 ""
  ${If} ${FileExists} "$INSTDIR\${PROGRAM}"
  ${OrIf} ${FileExists} "$INSTDIR\${UNINSTALLER}"
  ${OrIf} ${FileExists} "$INSTDIR\${INCOMING}"
  ${OrIf} ${FileExists} "$INSTDIR\${OUTGOING}"
    Return
  ${EndIf}
  !insertmacro EachEntry NoteEntry
FunctionEnd

Function CheckChosenFolder
  Call CheckFolder
  ${If} $R0 != ""
    MessageBox MB_OK|MB_ICONEXCLAMATION "这个文件夹里有其他程序或项目的文件。请选择另一个文件夹。"
    Abort
  ${EndIf}
FunctionEnd

; A file could not be unpacked. With a window this comes only when the user closes it; until then the old version is whole.
Function .onInstFailed
  ${If} ${FileExists} "$INSTDIR\${INCOMING}"
  ${OrIf} ${FileExists} "$INSTDIR\${OUTGOING}"
    SetOutPath "$TEMP"
    Call BringAllBack
    ; Gone only when it is empty.
    RMDir "$INSTDIR"
  ${EndIf}
FunctionEnd

Section
  Call CheckFolder
  ${If} $R0 != ""
    SetErrorLevel 2
    Abort "这个文件夹里有其他程序或项目的文件。"
  ${EndIf}
  Call WaitForProgram
  ${If} $R0 != ""
    SetErrorLevel 2
    Abort "Tessary Hub 正在运行。"
  ${EndIf}
  ; An installation that was cut off may have left its work half done.
  Call BringAllBack

  SetOutPath "$INSTDIR\${INCOMING}"
  File /r "${FOLDER}/*"
  WriteUninstaller "$INSTDIR\${INCOMING}\${UNINSTALLER}"
  ; The folder that a process works in cannot be moved.
  SetOutPath "$INSTDIR"
  CreateDirectory "$INSTDIR\${OUTGOING}"
  StrCpy $R0 ""
  !insertmacro EachEntry MakeRoom
  ${If} $R0 == ""
    StrCpy $HasRoom "yes"
  ${EndIf}
  !insertmacro EachEntry BringIn
  ${If} $R0 != ""
    Call BringAllBack
    SetErrorLevel 2
    Abort "有文件正在使用，安装没有完成。原来的版本保持不变。"
  ${EndIf}
  Call RemoveOutgoing

  ; Whoever has removed the entry from the Start menu does not want it back with each update.
  ReadRegStr $R1 HKCU "${REGISTRY}" "InstallLocation"
  ${If} $R1 == ""
  ${OrIf} ${FileExists} "$SMPROGRAMS\Tessary Hub.lnk"
    CreateShortcut "$SMPROGRAMS\Tessary Hub.lnk" "$INSTDIR\${PROGRAM}"
  ${EndIf}
  SectionGetSize 0 $R1
  WriteRegStr HKCU "${REGISTRY}" "DisplayName" "Tessary Hub"
  WriteRegStr HKCU "${REGISTRY}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${REGISTRY}" "DisplayIcon" "$INSTDIR\${PROGRAM}"
  WriteRegStr HKCU "${REGISTRY}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${REGISTRY}" "UninstallString" '"$INSTDIR\${UNINSTALLER}"'
  WriteRegStr HKCU "${REGISTRY}" "QuietUninstallString" '"$INSTDIR\${UNINSTALLER}" /S'
  WriteRegDWORD HKCU "${REGISTRY}" "EstimatedSize" $R1
  WriteRegDWORD HKCU "${REGISTRY}" "NoModify" 1
  WriteRegDWORD HKCU "${REGISTRY}" "NoRepair" 1
SectionEnd

!undef UN
!define UN "un."

Section "Uninstall"
  ${IfNot} ${FileExists} "$INSTDIR\${PROGRAM}"
    SetErrorLevel 2
    Abort "这里没有安装 Tessary Hub。"
  ${EndIf}
  Call un.WaitForProgram
  ${If} $R0 != ""
    SetErrorLevel 2
    Abort "Tessary Hub 正在运行。"
  ${EndIf}
  SetOutPath "$TEMP"
  CreateDirectory "$INSTDIR\${OUTGOING}"
  !insertmacro EachEntry MakeRoom
  ${If} $R0 != ""
    Call un.BringAllBack
    SetErrorLevel 2
    Abort "有文件正在使用，没有卸载。"
  ${EndIf}
  Call un.RemoveOutgoing
  Delete "$SMPROGRAMS\Tessary Hub.lnk"
  DeleteRegKey HKCU "${REGISTRY}"
  ; Gone only when it is empty: the user's canvases stay.
  RMDir "$INSTDIR"
SectionEnd
