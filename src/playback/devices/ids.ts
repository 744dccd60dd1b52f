let count = 0

/** Names a message of this page, so that an answer or a refusal finds it. */
export const messageId = (prefix: string): string => `${prefix}-${Date.now().toString(36)}${++count}`
