/** The start of a local day, given as a date field holds it. Days are counted, since not all have 24 hours. */
export function startOfDay(date: string, daysLater = 0): string | undefined {
  const day = new Date(`${date}T00:00`)
  day.setDate(day.getDate() + daysLater)
  return Number.isNaN(day.getTime()) ? undefined : day.toISOString()
}
