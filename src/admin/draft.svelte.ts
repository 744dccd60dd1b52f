/** The form of a document that may be read again meanwhile: it follows the document until somebody edits it. */
export class Draft<Source, Form> {
  form: Form

  #edited = false
  #toForm: (source: Source) => Form

  constructor(source: Source, toForm: (source: Source) => Form) {
    this.form = $state(toForm(source))
    this.#toForm = toForm
  }

  follow(source: Source): void {
    if (!this.#edited) this.take(source)
  }

  edited(): void {
    this.#edited = true
  }

  /** For what the server answered to a save. */
  take(source: Source): void {
    this.form = this.#toForm(source)
    this.#edited = false
  }
}
