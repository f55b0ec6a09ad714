/* global TessaryExtension */
const canvas = document.querySelector('canvas')
const context = canvas.getContext('2d')
const [output, grey, save] = ['output', '#grey', '#save'].map((selector) => document.querySelector(selector))

// Draws the received picture and repeats the grey filter if the saved state asks for it. The
// buttons are enabled only after the drawing.
TessaryExtension.onInput(async ({ image, state }) => {
  const picture = await createImageBitmap(new Blob([image.bytes], { type: image.mimeType }))
  // Setting the size clears the canvas and resets its context, so the filter has to be set
  // afterwards.
  Object.assign(canvas, { width: picture.width, height: picture.height })
  context.filter = state?.grey ? 'grayscale(1)' : 'none'
  context.drawImage(picture, 0, 0)
  output.value = state?.grey ? '上次已变成黑白' : '原图'
  grey.disabled = save.disabled = false
})

grey.onclick = () => {
  context.filter = 'grayscale(1)'
  // Draws the canvas onto itself, which passes the existing pixels through the filter.
  context.drawImage(canvas, 0, 0)
  output.value = '黑白'
  TessaryExtension.dirty()
}

save.onclick = async () => {
  // Prevents a second submission while this one runs. Only a failure enables the button again, as
  // success closes the extension.
  save.disabled = true
  const picture = await new Promise((resolve) => canvas.toBlob(resolve, 'image/png'))
  try {
    await TessaryExtension.submit(await picture.arrayBuffer(), { grey: true })
    TessaryExtension.close()
  } catch (failure) {
    output.value = failure.message
    save.disabled = false
  }
}
