/** For letters of fonts that a document names and does not hold. The first that is installed counts. */
const SONG = ['SimSun', 'Songti SC', 'Noto Serif CJK SC', 'Noto Serif CJK JP', 'Source Han Serif SC', 'AR PL UMing CN']
const HEI = [
  'Microsoft YaHei',
  'PingFang SC',
  'Noto Sans CJK SC',
  'Noto Sans CJK JP',
  'Source Han Sans SC',
  'WenQuanYi Micro Hei',
]
const quoted = (names: readonly string[]) => names.map((name) => `"${name}"`).join()
const FAMILIES: Readonly<Record<string, string>> = {
  serif: quoted([...SONG, ...HEI]),
  monospace: quoted([...SONG, ...HEI]),
  'sans-serif': quoted([...HEI, ...SONG]),
}

/** What the PDF library draws on. */
export interface CanvasAndContext {
  readonly canvas: object
  readonly context: CanvasContext
}
export interface CanvasContext {
  font: string
  getImageData(left: number, top: number, width: number, height: number): { readonly data: Uint8ClampedArray }
}
export interface CanvasFactory {
  create(width: number, height: number): CanvasAndContext
}

/** From now on its canvases show Chinese text also in fonts that know no Chinese. They would leave it blank. */
export function drawChinese(factory: CanvasFactory): void {
  const create = factory.create.bind(factory)
  factory.create = (width, height) => {
    const made = create(width, height)
    const { context } = made
    const { get, set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(context), 'font')!
    const setFont = (font: string) =>
      set!.call(
        context,
        font.replace(/(?:sans-serif|serif|monospace)$/, (generic) => `${FAMILIES[generic]},${generic}`),
      )
    Object.defineProperty(context, 'font', { get, set: setFont })
    return made
  }
}
