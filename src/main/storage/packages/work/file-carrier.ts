import type { FileCarrier } from '../../personal/lifecycle/draft-copy.ts'
import type { PackageWork, StartPackageWork } from './package-work.ts'

/** For a canvas that is made of what a page holds: its files, too, are read and copied beside the event loop. */
export function createFileCarrier(startWork: StartPackageWork): FileCarrier {
  async function inWork<Value>(step: (work: PackageWork) => Promise<Value>): Promise<Value> {
    const work = startWork()
    return step(work).finally(work.end)
  }
  return {
    collect: (request) => inWork((work) => work.run('collectCarriedFiles', request)),
    copy: (request) => inWork((work) => work.run('copyCarriedFiles', request)),
  }
}
