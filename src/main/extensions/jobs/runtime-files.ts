/**
 * What the image editor's jobs load while they run. The build copies the files from their packages to the folder
 * `image-editor-runtime` of the application's resources.
 */
export const RUNTIME_FILES = {
  openCv: { name: 'opencv.cjs', source: '@techstark/opencv-js/dist/opencv.js' },
  colors: { name: 'lcms.wasm', source: 'lcms-wasm/dist/lcms.wasm' },
} as const

export const RUNTIME_FOLDER = 'image-editor-runtime'
