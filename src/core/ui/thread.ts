/** A stretch of a title that was played, and where. */
export interface ThreadSpan {
  from_s: number
  to_s: number
  device: string
}

export interface ResumePoint {
  position_s: number
  duration_s: number
  thread: readonly ThreadSpan[]
}

interface Resumable {
  resume?: ResumePoint | undefined
}

/** How much of a title is behind the viewer, 0 to 1. */
export function resumeFraction({ resume }: Resumable): number {
  if (!resume || resume.duration_s <= 0) return 0
  return Math.min(1, Math.max(0, resume.position_s / resume.duration_s))
}

/** A stretch of the bar, in percent; `alt` tells every second device apart. */
export interface ThreadSegment {
  from: number
  width: number
  alt: boolean
}

export function threadSegments({ resume }: Resumable): ThreadSegment[] {
  if (!resume || resume.duration_s <= 0) return []
  const percent = (seconds: number) => Math.min(100, (seconds / resume.duration_s) * 100)
  const devices: string[] = []
  return resume.thread
    .filter((span) => span.to_s > span.from_s)
    .map((span) => {
      if (!devices.includes(span.device)) devices.push(span.device)
      const from = percent(span.from_s)
      // Too short to see is still worth a sliver.
      const width = Math.max(0.5, percent(span.to_s) - from)
      return { from, width, alt: devices.indexOf(span.device) % 2 === 1 }
    })
}
