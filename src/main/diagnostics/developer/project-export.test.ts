/*
 * Runs the export against real temporary folders and reads the finished archive back as text. The
 * first test covers what is packed, what is left out, the counts and the cleanup of the staging
 * folder; the second covers an exports folder that has become a link.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { exportProjectDiagnostics } from './project-export.ts'

const NEEDS = {
  appVersion: '1.2.3',
  application: { versions: () => ({ runtime: '1', webEngine: '2', scriptEngine: '3' }) },
}

it('a project’s records are packed without media and links, and nothing is left behind', () => {
  const project = temporaryFolder()
  const diagnostics = join(project, '.tessary/diagnostics')
  const write = (name: string, text = name) => {
    mkdirSync(dirname(join(diagnostics, name)), { recursive: true })
    writeFileSync(join(diagnostics, name), text)
  }
  const temporary = temporaryFolder()
  // On POSIX systems `tmpdir()` reads this variable at each call, so the staging folder lands
  // where the last assertion can look for it.
  vi.stubEnv('TMPDIR', temporary)
  onTestFinished(() => void vi.unstubAllEnvs())
  // The upper-case extension checks that media are recognised whatever the case of their names.
  write('renderer/event/frame.PNG')
  write('renderer/event/notes')
  write('runs/loose.txt')
  write('safe/reference-key')
  // The link lies in a packed folder and its target in an unlisted one, so neither may appear.
  symlinkSync(join(diagnostics, 'safe/reference-key'), join(diagnostics, 'runs/link.txt'))
  const answer = exportProjectDiagnostics(NEEDS, project)
  expect(answer).toMatchObject({ ok: true, rendererEventCount: 1, generationTraceCount: 0 })
  const archive = readFileSync(answer.zipPath, 'utf8')
  expect(answer.sizeBytes).toBe(readFileSync(answer.zipPath).length)
  expect(archive).toMatch(/Tessary Hub诊断包-\d{8}-\d{6}\/renderer\/event\/notes/)
  expect(archive).toContain('runs/loose.txt')
  expect(archive).not.toMatch(/frame\.PNG|reference-key|link\.txt/)
  // Matching the manifest in the raw text works only while archive entries are stored
  // uncompressed.
  const manifest = /\{\n  "app"[^]*?\n\}\n/.exec(archive)![0]
  expect(JSON.parse(manifest)).toMatchObject({
    app: { name: 'Tessary Hub', version: '1.2.3' },
    diagnostics: { runCount: 0, rendererEventCount: 1 },
    includedFolders: { 'generation-traces': false, runs: true, 'agent-chat': false, renderer: true },
    runtime: { webEngine: '2' },
  })
  expect(readdirSync(temporary)).toEqual([])
})

it('an archive is never written to where a link leads', () => {
  const [project, elsewhere] = [temporaryFolder(), temporaryFolder()]
  exportProjectDiagnostics(NEEDS, project)
  const exportsFolder = join(project, '.tessary/diagnostics/exports')
  // The first export made this folder; it is now replaced by a link.
  rmSync(exportsFolder, { recursive: true })
  symlinkSync(elsewhere, exportsFolder)
  expect(() => exportProjectDiagnostics(NEEDS, project)).toThrow()
  expect(readdirSync(elsewhere)).toEqual([])
})
