/*
 * Turns a table of channels into an object with one callable method per entry. Event channels
 * become subscriptions that pass each payload through the channel's cleaner; the other kinds call
 * the transport, after the secrets that the channel asks for are put into the arguments.
 */
import type { BridgeMethods, Channel, ChannelOptions, EventChannel } from '#shared/bridge/channel.ts'
import type { PageTransport } from '#shared/bridge/transport.ts'
import { asRecord } from '#shared/kit/values.ts'

/** What the bridge holds for one page load and never shows to the page. */
export interface BridgeSecrets {
  grantId: string
  epoch: number
  readonly rendererSessionId: string
}

/** One method for each channel of a table. */
export function channelMethods<Channels extends Readonly<Record<string, Channel>>>(
  channels: Channels,
  transport: PageTransport,
  secrets: Readonly<BridgeSecrets>,
): BridgeMethods<Channels> {
  function methodFor(channel: Channel): unknown {
    if (channel.kind === 'event') return (listener: unknown) => subscribe(transport, channel, listener)
    // The chosen function is called on its own, without the transport as its receiver, so a
    // transport's functions must not rely on `this`.
    const call = { request: transport.request, sync: transport.callSync, message: transport.send }[channel.kind]
    // The secrets are read at each call, so a method made at page load still sends the grant of
    // the latest storage switch.
    return (...args: unknown[]) => call(channel.name, ...withAttachments(channel, args, secrets))
  }

  const methods = Object.entries(channels).map(([name, channel]) => [name, methodFor(channel)])
  return Object.fromEntries(methods) as BridgeMethods<Channels>
}

function withAttachments(options: ChannelOptions, args: unknown[], secrets: Readonly<BridgeSecrets>): unknown[] {
  const members = {
    ...(options.grant && { [options.grant]: secrets.grantId }),
    ...(options.storageEpoch && { storageEpoch: secrets.epoch }),
    ...(options.rendererSession && { rendererSessionId: secrets.rendererSessionId }),
  }
  const sent = [...args]
  // The bridge's members come last and win over members of the same name from the page.
  if (Object.keys(members).length > 0) sent[0] = { ...asRecord(args[0]), ...members }
  if (options.grantArgument !== undefined) sent[options.grantArgument] = secrets.grantId
  // Writing past the end leaves holes: one argument with grantArgument 2 gives a gap at index 1,
  // which Array.from turns into undefined.
  return Array.from(sent)
}

function subscribe(transport: PageTransport, { name, clean }: EventChannel, listener: unknown): () => void {
  if (typeof listener !== 'function') return () => {}
  return transport.subscribe(name, (raw) => {
    let payload: unknown
    try {
      payload = clean ? clean(raw) : raw
    } catch {
      return
    }
    // Kept outside the try, so that only a payload the cleaner throws on is dropped in silence,
    // not an error of the listener.
    listener(payload)
  })
}
