type Fact = string | number | false | null | undefined

/** Those that there are, in one text. */
export const joined = (facts: readonly Fact[], by: string): string => facts.filter(Boolean).join(by)

/** Short facts on one line; those that do not apply are left out. */
export const factsLine = (...facts: Fact[]): string => joined(facts, ' · ')
