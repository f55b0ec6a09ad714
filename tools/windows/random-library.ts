// Wine has no bcryptprimitives.dll, without which many native modules do not load. This one forwards its only function
// that they use to an older one that does the same.
const FUNCTION = 'ProcessPrng'
const FORWARD = 'advapi32.SystemFunction036'
const NAME = 'bcryptprimitives.dll'
const PE_AT = 0x40
const OPTIONAL_AT = PE_AT + 24
const SECTION_AT = OPTIONAL_AT + 240
const FILE_ALIGNMENT = 0x200
const SECTION_ADDRESS = 0x1000

/** A library whose one section is its table of exports. */
export function randomLibrary(): Buffer {
  const file = Buffer.alloc(2 * FILE_ALIGNMENT)
  file.write('MZ')
  file.writeUInt32LE(PE_AT, 0x3c)
  file.write('PE', PE_AT)
  file.writeUInt16LE(0x8664, PE_AT + 4) // x64
  file.writeUInt16LE(1, PE_AT + 6) // sections
  file.writeUInt16LE(240, PE_AT + 20) // size of the optional header
  file.writeUInt16LE(0x2022, PE_AT + 22) // a library for large addresses

  file.writeUInt16LE(0x20b, OPTIONAL_AT) // 64 bits
  file.writeBigUInt64LE(0x180000000n, OPTIONAL_AT + 24)
  file.writeUInt32LE(SECTION_ADDRESS, OPTIONAL_AT + 32)
  file.writeUInt32LE(FILE_ALIGNMENT, OPTIONAL_AT + 36)
  for (const at of [40, 48]) file.writeUInt16LE(6, OPTIONAL_AT + at) // versions of the system
  file.writeUInt32LE(2 * SECTION_ADDRESS, OPTIONAL_AT + 56)
  file.writeUInt32LE(FILE_ALIGNMENT, OPTIONAL_AT + 60)
  file.writeUInt16LE(2, OPTIONAL_AT + 68)
  file.writeUInt16LE(0x100, OPTIONAL_AT + 70) // may not run as code
  file.writeUInt32LE(16, OPTIONAL_AT + 108)
  file.writeUInt32LE(SECTION_ADDRESS, OPTIONAL_AT + 112)
  file.writeUInt32LE(FILE_ALIGNMENT, OPTIONAL_AT + 116)

  file.write('.edata', SECTION_AT)
  for (const at of [8, 16]) file.writeUInt32LE(FILE_ALIGNMENT, SECTION_AT + at)
  file.writeUInt32LE(SECTION_ADDRESS, SECTION_AT + 12)
  file.writeUInt32LE(FILE_ALIGNMENT, SECTION_AT + 20)
  file.writeUInt32LE(0x40000040, SECTION_AT + 36)

  // The directory, one address, one name, its ordinal, and the texts.
  const exports = file.subarray(FILE_ALIGNMENT)
  const texts = { [NAME]: 60, [FUNCTION]: 90, [FORWARD]: 110 }
  for (const [text, at] of Object.entries(texts)) exports.write(text, at)
  exports.writeUInt32LE(SECTION_ADDRESS + texts[NAME], 12)
  for (const at of [16, 20, 24]) exports.writeUInt32LE(1, at)
  // Where the three tables lie: addresses, names, ordinals.
  for (const [index, place] of [40, 44, 48].entries()) {
    exports.writeUInt32LE(SECTION_ADDRESS + place, 28 + 4 * index)
  }
  exports.writeUInt32LE(SECTION_ADDRESS + texts[FORWARD], 40)
  exports.writeUInt32LE(SECTION_ADDRESS + texts[FUNCTION], 44)
  return file
}
