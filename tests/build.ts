import type { TestProject } from 'vitest/node'
import { buildApart } from '../scripts/visit.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    dist: string
  }
}

/** Journeys always walk through the sources as they are now. */
export default async function setup(project: TestProject) {
  const { dist, remove } = await buildApart()
  project.provide('dist', dist)
  return remove
}
