/** The product's mark in a 24 × 24 box, drawn with the even-odd rule: an eclipse, bright at one rim. */
export const markPath = 'M12 1a11 11 0 1 0 0 22a11 11 0 1 0 0-22zM14.2 4.7a7.3 7.3 0 1 1 0 14.6a7.3 7.3 0 1 1 0-14.6z'
