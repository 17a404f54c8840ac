/**
 * How much larger everything is on the screen than in its style, because of the text size. What was
 * measured on the screen has to be divided by this before it is used to place or scroll something.
 */
export const zoom = (): number => document.body.currentCSSZoom || 1;
