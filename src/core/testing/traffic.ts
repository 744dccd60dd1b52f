/** What has happened between the page and its server so far, and how many requests have not got there yet. */
export const traffic = { steps: 0, underWay: 0 }

/**
 * For the end of a test: what it has sent is answered, and so is what followed from that, or the next one would count
 * it as its own. What waits for the test itself to answer stays.
 */
export async function allAnswered(): Promise<void> {
  for (let seen = -1; seen !== traffic.steps || traffic.underWay > 0; ) {
    seen = traffic.steps
    // The page reads its answers one after the other, and none takes it longer than these.
    for (let turn = 0; turn < 8; turn++) await new Response('{}').json()
  }
}
