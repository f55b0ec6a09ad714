import { join, sep } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { HOST_UNAVAILABLE } from '../host.ts'
import { runProgram, type ProgramOutcome } from '../system/programs.ts'
import { filterPatterns, type DialogMeans, type MessageRequest, type PathRequest } from './dialogs.ts'

const ACCEPTED = 0
const DECLINED = 1
// A file name may hold a line break, but no path holds two slashes in a row.
const PATH_SEPARATOR = '\n//\n'

async function runZenity(args: readonly (string | false)[], signal: AbortSignal): Promise<ProgramOutcome> {
  const { status, output } = await runProgram(
    'zenity',
    args.filter((argument) => argument !== false),
    { signal },
  )
  if (status !== ACCEPTED && status !== DECLINED) throw codedError(HOST_UNAVAILABLE, 'zenity')
  return { status, output: output.replace(/\n$/, '') }
}

async function choosePaths(request: PathRequest, signal: AbortSignal): Promise<string[]> {
  const { status, output } = await runZenity(
    [
      '--file-selection',
      `--title=${request.title}`,
      `--filename=${join(request.folder, sep, request.fileName)}`,
      `--separator=${PATH_SEPARATOR}`,
      request.multiple && '--multiple',
      request.mode === 'folder' && '--directory',
      ...(request.mode === 'save' ? ['--save', '--confirm-overwrite'] : []),
      ...request.filters.map((filter) => `--file-filter=${filter.name} | ${filterPatterns(filter).join(' ')}`),
    ],
    signal,
  )
  return status === ACCEPTED && output ? output.split(PATH_SEPARATOR) : []
}

async function showMessage(request: MessageRequest, signal: AbortSignal): Promise<number> {
  const { buttons, cancelButton, kind } = request
  const [accept = cancelButton, ...extra] = [...buttons.keys()].filter((index) => index !== cancelButton)
  const isQuestion = buttons.length > 1
  const { status, output } = await runZenity(
    [
      isQuestion ? '--question' : `--${kind === 'question' ? 'info' : kind}`,
      '--no-markup',
      `--title=${request.title}`,
      `--text=${[request.message, request.detail].join('\n\n').trim()}`,
      `--ok-label=${buttons[accept]}`,
      isQuestion && `--cancel-label=${buttons[cancelButton]}`,
      isQuestion && request.defaultButton === cancelButton && '--default-cancel',
      ...extra.map((index) => `--extra-button=${buttons[index]}`),
    ],
    signal,
  )
  return status === ACCEPTED ? accept : (extra.find((index) => buttons[index] === output) ?? cancelButton)
}

export const zenityDialogs: DialogMeans = Object.freeze({ choosePaths, showMessage })
