const decode = (segment: string): string | undefined => {
  try {
    return decodeURIComponent(segment)
  } catch {
    return undefined
  }
}

/**
 * What a path holds where a pattern such as `/film/:id` has a name; nothing when it does not fit.
 * A segment that is empty or cannot be decoded fits no name.
 */
export function matchPattern(pattern: string, path: string): Record<string, string> | undefined {
  const [segments, given] = [pattern.split('/'), path.replace(/\/+$/, '').split('/')]
  if (segments.length !== given.length) return
  const params: Record<string, string> = {}
  const fits = segments.every((segment, i) => {
    const part = given[i] as string
    if (!segment.startsWith(':')) return segment === part
    const value = decode(part)
    if (value) params[segment.slice(1)] = value
    return value
  })
  return fits ? params : undefined
}
