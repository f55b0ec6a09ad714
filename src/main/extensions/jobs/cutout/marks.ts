// How the segmentation library marks a cell. What is certain was said by the user and never changes.

export const CERTAIN_BACKGROUND = 0
export const CERTAIN_SUBJECT = 1
export const LIKELY_BACKGROUND = 2
export const LIKELY_SUBJECT = 3

export const isSubject = (mark: number): boolean => mark % 2 === 1
