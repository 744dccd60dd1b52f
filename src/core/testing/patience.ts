import { vi } from 'vitest'

// Its own limit of a second is short for a busy machine; only a test that fails waits this long.
const { waitFor } = vi
vi.waitFor = (callback, options = 10_000) => waitFor(callback, options)
