import { hasMark, marked, PICTURES } from "../../shared/picture-marks.ts";

/** The address under which the host gives the page a picture from the web. */
export const throughHost = (address: string): string =>
  hasMark(address) ? location.origin + PICTURES + encodeURIComponent(address) : address;

/** Without blanks, an address counts as one word when two versions of a text come together. */
export const inOneWord = (address: string): string => URL.parse(address)?.href ?? address;

/** For the address of a picture that the user has just chosen or pasted. Others stay as they are. */
export function withMark(address: string): string {
  const url = hasMark(address) ? null : URL.parse(address.replace(/^\/\//, "https://"));
  return url?.protocol === "https:" ? marked(url.href) : address;
}
