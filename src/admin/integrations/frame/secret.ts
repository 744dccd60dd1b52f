/** What a credential's field holds. */
export interface TypedSecret {
  value: string
  /** The input is open although a credential is stored. */
  replacing: boolean
}

export const noSecret = (): TypedSecret => ({ value: '', replacing: false })

/** Only what can be seen in the field is sent; without it the server keeps the stored credential. */
export const secretToSend = ({ value, replacing }: TypedSecret, stored: boolean): string =>
  replacing || !stored ? value : ''
