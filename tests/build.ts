import type { TestProject } from 'vitest/node'
import { buildApart } from '../scripts/visit.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    dist: string
    /** The same sources as a build named `next`, for a server that was updated. */
    nextDist: string
  }
}

/** Journeys always walk through the sources as they are now. */
export default async function setup(project: TestProject) {
  const current = await buildApart()
  process.env.ORVAN_BUILD = 'next'
  const next = await buildApart()
  delete process.env.ORVAN_BUILD
  project.provide('dist', current.dist)
  project.provide('nextDist', next.dist)
  return async () => void (await Promise.all([current.remove(), next.remove()]))
}
