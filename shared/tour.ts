/** What the tips page posts to the window around it when the user closes it. */
export const TOUR_DONE = "velmora-tour-done";
