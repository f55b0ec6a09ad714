/*
 * Checks how document bytes become plain text: the choice of encoding, the reading of a Word
 * container and the extraction of its visible words. Containers are built by hand, so a case can
 * damage one exact field and expect the matching sentence. Parsing throws its refusals, whereas
 * the functions that take a path answer them as a result.
 */
import { join } from 'node:path'
import { deflateRawSync } from 'node:zlib'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { MAX_DOCUMENT_BYTES, parseDocumentBytes, readDocumentText, readDocumentTextSync } from './document-text.ts'
import { wordXmlToText } from './word-markup.ts'

const hex = (digits: string) => Buffer.from(digits, 'hex')

/** A container whose last entry holds `data`, after another entry and before a comment. */
function container(data: Buffer, method: number, name = 'word/document.xml'): Buffer {
  // A local ZIP header is 30 bytes. Its name and extra lengths stay zero, so the data starts right
  // at offset 30.
  const local = Buffer.alloc(30)
  local.writeUInt32LE(0x04034b50)
  const entry = (entryName: string) => {
    const header = Buffer.alloc(46)
    header.writeUInt32LE(0x02014b50)
    // In a central entry the method is at 10, the compressed size at 20 and the name length at 28.
    // Both entries leave the local offset at zero and so share the data; only the name tells them
    // apart.
    header.writeUInt16LE(method, 10)
    header.writeUInt32LE(data.length, 20)
    header.writeUInt16LE(entryName.length, 28)
    return Buffer.concat([header, Buffer.from(entryName)])
  }
  const end = Buffer.alloc(22)
  end.writeUInt32LE(0x06054b50)
  // The entry count is at 10 and the start of the central directory at 16, directly after the
  // header and data.
  end.writeUInt16LE(2, 10)
  end.writeUInt32LE(local.length + data.length, 16)
  return Buffer.concat([local, data, entry('word/styles.xml'), entry(name), end, Buffer.from('comment')])
}

/**
 * The empty paragraph must leave no blank line, the tab becomes a space and the break a new line.
 */
const MARKUP = Buffer.from(
  '<w:p><w:t>第一场</w:t></w:p><w:p></w:p><w:p><w:t>a</w:t><w:tab w:val="x"/><w:t>b</w:t><w:br/><w:t>c</w:t></w:p>',
)

// The text cases cover UTF-8 with a mark, GBK without one, both byte orders of UTF-16, and an
// empty file, which is valid.
it.each([
  ['a.TXT', hex('efbbbfe4b8ad'), '中'],
  ['a.srt', hex('d6d0cec4'), '中文'],
  ['a.md', hex('fffe2d4e'), '中'],
  ['a.md', hex('feff4e2d'), '中'],
  ['a.csv', hex(''), ''],
  ['a.docx', container(MARKUP, 0), '第一场\na b\nc'],
  ['a.docx', container(deflateRawSync(MARKUP), 8), '第一场\na b\nc'],
])('reads %s (case %#)', (name, bytes, content) => {
  expect(parseDocumentBytes(name, bytes).content).toBe(content)
})

// "fffe2d" ends in half a UTF-16 unit. Cutting the first byte of a container shifts its offsets by
// one, and clearing four bytes wipes only the local signature. The last case is small when packed
// and passes the limit only when inflated.
it.each([
  ['a.txt', hex('fffe2d'), '不是可读取的纯文本'],
  ['a.txt', hex('610062'), '不是可读取的纯文本'],
  ['a.txt', hex('81ff'), '不是可读取的纯文本'],
  ['a.txt', Buffer.alloc(MAX_DOCUMENT_BYTES + 1), '文件过大'],
  ['a.PDF', MARKUP, '暂不支持读取 .pdf 文件正文。'],
  ['.txt', MARKUP, '暂不支持读取 未知 文件正文。'],
  ['a.docx', MARKUP, '没有找到 ZIP 目录'],
  ['a.docx', container(MARKUP, 0).subarray(1), '中央目录损坏'],
  ['a.docx', container(MARKUP, 0).fill(0, 0, 4), '本地文件头损坏'],
  ['a.docx', container(MARKUP, 12), '压缩方式暂不支持：12'],
  ['a.docx', container(MARKUP, 0, 'word/Document.xml'), '没有找到 word/document.xml'],
  ['a.docx', container(deflateRawSync(Buffer.alloc(MAX_DOCUMENT_BYTES + 1)), 8), '损坏或过大'],
])('refuses %s (case %#)', (name, bytes, sentence) => {
  expect(() => parseDocumentBytes(name, bytes)).toThrow(sentence)
})

it('decodes references once, after the tags are gone', () => {
  // "&amp;lt;" must stop at "&lt;" and not become "<". Unknown names stay as written, including
  // "constructor", which a lookup in a plain object would find on its prototype.
  expect(wordXmlToText('<w:t>&amp;lt; &lt;b&gt; &nbsp; &#x4E2D;&#65;&#X41; &constructor;</w:t>')).toBe(
    '&lt; <b> &nbsp; 中A&#X41; &constructor;',
  )
  // One past 0x10FFFF, the highest code point.
  expect(() => wordXmlToText('<w:t>&#x110000;</w:t>')).toThrow()
})

it.each([
  ['indented markup', '<w:r>\n  <w:t>Scr</w:t>\n</w:r>\n<w:r>\n  <w:t xml:space="preserve">ipt \n one</w:t>\n</w:r>'],
  [
    'deleted and moved text',
    '<w:del><w:delText>old</w:delText></w:del><w:moveFrom w:id="1"><w:t>old</w:t></w:moveFrom><w:t>Script one</w:t>',
  ],
  ['a field', '<w:instrText> PAGEREF _Toc1 </w:instrText><w:t>Script one</w:t>'],
  [
    'a picture and a text box',
    '<wp:posOffset>12700</wp:posOffset><w:t>Script one</w:t><mc:Fallback><w:t>Script one</w:t></mc:Fallback>',
  ],
  [
    'another prefix',
    '<n:p xmlns:n="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><n:t>Script one</n:t></n:p>',
  ],
])('takes from %s only what the reader sees', (_name, markup) => {
  // Every case gives the same words, so deleted text, field codes, positions and fallback copies
  // must add nothing, and the line break inside a run must shrink to one space.
  expect(wordXmlToText(markup)).toBe('Script one')
})

it('answers a path that cannot be read with a sentence', async () => {
  const folder = temporaryFolder()
  expect(await readDocumentText(join(folder, 'gone.TXT'))).toEqual({
    ok: false,
    content: '',
    extension: 'txt',
    error: '本地文档已移动或删除，请确认文件仍在原位置。',
  })
  // A folder exists but is no file, so it gets a sentence of its own.
  expect(readDocumentTextSync(folder)).toMatchObject({ error: '路径不是文件。' })
})
