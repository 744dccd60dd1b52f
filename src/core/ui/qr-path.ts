import createCode from 'qrcode-generator'

export interface QrPath {
  /** Modules on each side, without the quiet zone around the code. */
  size: number
  /** One path that fills every dark module. */
  d: string
}

export function qrPath(text: string): QrPath {
  const code = createCode(0, 'M')
  code.addData(text)
  code.make()
  const size = code.getModuleCount()
  let d = ''
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) if (code.isDark(y, x)) d += `M${x} ${y}h1v1h-1z`
  }
  return { size, d }
}
