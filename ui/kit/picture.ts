/** Draws an image on a new canvas, scaled down to at most `mostWide` pixels. */
export async function onCanvas(address: string, mostWide: number): Promise<CanvasRenderingContext2D> {
  const image = new Image()
  image.src = address
  await image.decode()
  const scale = Math.min(1, mostWide / image.naturalWidth)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(image.naturalWidth * scale)
  canvas.height = Math.round(image.naturalHeight * scale)
  const context = canvas.getContext('2d')!
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return context
}
