/**
 * What the image editor's jobs load while they run. The build copies the files from their packages to the folder
 * `image-editor-runtime` of the application's resources, each with its licence beside it.
 */
export const RUNTIME_FILES = {
  openCv: {
    name: 'opencv.cjs',
    source: '@techstark/opencv-js/dist/opencv.js',
    license: '@techstark/opencv-js/LICENSE',
  },
  colors: { name: 'lcms.wasm', source: 'lcms-wasm/dist/lcms.wasm', license: 'lcms-wasm/LICENSE.md' },
} as const

export const RUNTIME_FOLDER = 'image-editor-runtime'
