import { type ComponentProps, useLayoutEffect, useRef } from 'react'
import { classNames } from '#pages/ui/class-names.ts'
import { useCore } from '../workspace-context.ts'

/** Its children are laid out in world units and move with the camera. They take the pointer only if they ask for it. */
export function WorldLayer({ className, ...rest }: ComponentProps<'div'>) {
  const { nodeElements } = useCore()
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => nodeElements.registerWorldElement(ref.current!), [nodeElements])
  return <div {...rest} ref={ref} className={classNames('canvas-v3-world-layer', className)} />
}
