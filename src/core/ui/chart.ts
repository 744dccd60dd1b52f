export interface ChartBox {
  width: number
  height: number
  /** Kept free above and below, so that the line is not cut. */
  margin?: number
  yMin?: number
  top?: number | undefined
}

/** The `points` of a line through the values, which are spread evenly over the width. */
export function chartPoints(values: readonly number[], { width, height, margin = 8, yMin = 0, top }: ChartBox): string {
  const range = (top ?? Math.max(yMin + 1, ...values)) - yMin || 1
  return values
    .map((value, i) => {
      const x = values.length > 1 ? (i / (values.length - 1)) * width : width
      const y = height - margin - ((value - yMin) / range) * (height - 2 * margin)
      return `${x.toFixed(1)},${Math.min(height, Math.max(0, y)).toFixed(1)}`
    })
    .join(' ')
}
