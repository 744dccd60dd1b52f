/** Short facts on one line; those that do not apply are left out. */
export const factsLine = (...facts: (string | false | 0 | undefined)[]): string => facts.filter(Boolean).join(' · ')
