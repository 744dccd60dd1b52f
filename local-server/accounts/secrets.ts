import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto'

/** A password or PIN as it is kept. */
export interface Secret {
  salt: Buffer
  hash: Buffer
}

/** Cheap, because what it guards is gone with the process. */
const COST = { N: 2048 }

const derive = (text: string, salt: Buffer) =>
  new Promise<Buffer>((resolve, reject) => {
    scrypt(text.normalize('NFC'), salt, 32, COST, (error, hash) => (error ? reject(error) : resolve(hash)))
  })

export async function keepSecret(text: string): Promise<Secret> {
  const salt = randomBytes(16)
  return { salt, hash: await derive(text, salt) }
}

const NOBODY: Secret = { salt: randomBytes(16), hash: randomBytes(32) }

/** Takes as long for a secret that does not exist, so the time tells nothing. */
export async function matches(secret: Secret | undefined, text: unknown): Promise<boolean> {
  const { salt, hash } = secret ?? NOBODY
  const same = timingSafeEqual(hash, await derive(typeof text === 'string' ? text : '', salt))
  return same && secret !== undefined
}

export const randomId = (): string => randomBytes(9).toString('base64url')
export const randomToken = (): string => randomBytes(32).toString('base64url')

/** Tokens are looked up by their digest, so a lookup leaks nothing about them. */
export const digest = (token: string): string => createHash('sha256').update(token).digest('base64url')

const pick = (alphabet: string, length: number): string => {
  let text = ''
  while (text.length < length) {
    for (const byte of randomBytes(length)) {
      // Bytes above the last whole multiple would make the first letters more frequent.
      if (text.length < length && byte < 256 - (256 % alphabet.length)) text += alphabet[byte % alphabet.length]
    }
  }
  return text
}

/** The form in which notifications may name a file download. */
export const randomCrockfordId = (): string => pick('0123456789ABCDEFGHJKMNPQRSTVWXYZ', 26)
export const randomDigits = (length: number): string => pick('0123456789', length)
/** Letters and digits that are not mistaken for one another when read aloud or copied. */
export const randomLetters = (length: number): string => pick('ABCDEFGHJKLMNPQRSTUVWXYZ', length)
