/*
 * Reads the release channel and notes from a small JSON file and brings loose values into fixed
 * forms. A folder whose file cannot be read or parsed is passed over, and fixed defaults answer
 * when none is left.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { scalarText } from '#shared/models/cloud/texts.ts'
import { asRecord, asText, isOneOf, trimmedText } from '#shared/kit/values.ts'

export interface PackageChannelInfo {
  readonly appVersion: string
  readonly channel: 'unified' | 'cocreator' | 'public'
  readonly coCreationApiEnabled: true
  readonly releaseNotes: string
}

function channelOf(value: unknown): PackageChannelInfo['channel'] {
  if (value === 'unified') return 'unified'
  // Three spellings mean "cocreator"; an unknown or missing value, such as "beta", becomes
  // "public".
  return isOneOf(value, ['cocreator', 'co-creator', 'co_creation']) ? 'cocreator' : 'public'
}

function releaseNotesOf(value: unknown): string {
  if (!Array.isArray(value)) return trimmedText(value)
  // Blank lines are dropped after trimming: [' a ', '', null, 'b'] gives "a\nb".
  const lines = value.map((line) => scalarText(line).trim())
  return lines.filter(Boolean).join('\n')
}

/** From the first of the folders that holds a readable `package-channel.json`: the resources folder, then the code's. */
export function getPackageChannelInfo(folders: readonly string[]): PackageChannelInfo {
  for (const folder of folders) {
    try {
      const file = asRecord(JSON.parse(readFileSync(join(folder, 'package-channel.json'), 'utf8')))
      return {
        appVersion: asText(file.appVersion),
        channel: channelOf(file.channel),
        coCreationApiEnabled: true,
        releaseNotes: releaseNotesOf(file.releaseNotes),
      }
    } catch {
      continue
    }
  }
  // Without a usable file the channel is "unified", unlike a file that names no channel, which
  // gives "public".
  return { appVersion: '', channel: 'unified', coCreationApiEnabled: true, releaseNotes: '' }
}
