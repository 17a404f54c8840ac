/** The page can't show such a picture: only the host may ask the web. */
export const isOnWeb = (address: string): boolean => /^(https?:)?\/\//i.test(address);

/** Without blanks, an address counts as one word when two versions of a text come together. */
export const inOneWord = (address: string): string => URL.parse(address)?.href ?? address;
