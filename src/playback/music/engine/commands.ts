/** Generation counter: counts what was asked for, so that what is still on its way for something older gives way. */
export class Commands {
  #latest = 0

  /** Somebody asks for something new; tells later whether that is still the latest. */
  begin(): () => boolean {
    this.#latest++
    return this.noneSince()
  }

  /** Tells later whether a command came since now. */
  noneSince(): () => boolean {
    const known = this.#latest
    return () => known === this.#latest
  }
}
