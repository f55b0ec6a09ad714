/*
 * Renders an answer in Markdown, also while it is still arriving. AnswerText asks useRevealedText
 * how much to show, cuts that part into blocks and gives each to a memoized Block, so that
 * finished blocks are not parsed again while the last one grows. Block puts invisible spaces
 * around emphasis with spaceMarks, and the unspacedMarks plugin takes them out of the parsed tree,
 * so the two have to stay together.
 */
import { Check, Copy } from 'lucide-react'
import { type ComponentProps, isValidElement, memo, type ReactNode, useMemo, useState } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { IconButton } from '#pages/ui/button.tsx'
import { closeOpenMarks, markdownBlocks } from './markdown-blocks.ts'
import { spaceMarks, unspacedMarks } from './chinese-emphasis.ts'
import { useRevealedText } from './use-revealed-text.ts'
import './answer-text.css'

const PLUGINS = [remarkGfm, unspacedMarks]
const COPIED_MS = 1600

export function CopyButton({ text, label = '复制' }: { readonly text: string; readonly label?: string }) {
  const [isCopied, setIsCopied] = useState(false)
  function copy() {
    void navigator.clipboard.writeText(text).then(
      () => {
        setIsCopied(true)
        setTimeout(() => setIsCopied(false), COPIED_MS)
      },
      () => {},
    )
  }
  return <IconButton icon={isCopied ? Check : Copy} label={isCopied ? '已复制' : label} size="small" onClick={copy} />
}

/**
 * Collects the text below a rendered node by walking strings, arrays and elements; null, booleans
 * and elements without children add nothing. Code needs this because pre receives an element as
 * its child, not the plain string.
 */
function textOf(node: ReactNode): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node)
  if (Array.isArray(node)) return node.map(textOf).join('')
  return isValidElement<{ readonly children?: ReactNode }>(node) ? textOf(node.props.children) : ''
}

/** The shell hands the address to the system's browser. */
function Link({ href, children }: ComponentProps<'a'>) {
  // The scheme is checked before an anchor exists: a relative address, another scheme or an image
  // without a src leaves just the children as text.
  if (!href || !/^(?:https?|mailto):/i.test(href)) return <>{children}</>
  return (
    <a
      href={href}
      title={href}
      onClick={(event) => {
        // Without this the click would also follow the href in the page's own window.
        event.preventDefault()
        window.open(href, '_blank', 'noopener')
      }}
    >
      {children}
    </a>
  )
}

const COMPONENTS: Components = {
  a: ({ node: _node, ...props }) => <Link {...props} />,
  // Nothing is loaded from an address that a model wrote.
  img: ({ alt, src }) => <Link href={typeof src === 'string' ? src : undefined}>{alt || '图片'}</Link>,
  // Markdown ends the content of a code block with a newline; one is dropped so that it is not
  // copied along.
  pre: ({ children }) => (
    <div className="answer-code">
      <CopyButton text={textOf(children).replace(/\n$/, '')} label="复制代码" />
      <pre tabIndex={0}>{children}</pre>
    </div>
  ),
  table: ({ children }) => (
    <div className="answer-table" tabIndex={0}>
      <table>{children}</table>
    </div>
  ),
}

const Block = memo(function Block({ text }: { readonly text: string }) {
  return (
    <Markdown remarkPlugins={PLUGINS} components={COMPONENTS}>
      {spaceMarks(text)}
    </Markdown>
  )
})

/** A text in Markdown, and while it grows as much of it as has been written out. */
export const AnswerText = memo(function AnswerText({
  text,
  isGrowing = false,
}: {
  readonly text: string
  readonly isGrowing?: boolean
}) {
  const shown = useRevealedText(text, isGrowing)
  // Stays true after the answer has ended until the display has caught up: with 80 of 100
  // characters shown, the last block still needs its open marks closed.
  const isWriting = isGrowing || shown.length < text.length
  const blocks = useMemo(() => markdownBlocks(shown), [shown])
  return (
    <div className="answer-text" data-writing={isWriting || undefined}>
      {blocks.map((block, index) => (
        // Blocks are only ever added at the end.
        <Block key={index} text={isWriting && index === blocks.length - 1 ? closeOpenMarks(block) : block} />
      ))}
    </div>
  )
})
