import { hasMark, marked } from "../../shared/picture-marks.ts";

/** For the address of a picture that the user has just chosen or pasted. Others stay as they are. */
export function withMark(address: string): string {
  const url = hasMark(address) ? null : URL.parse(address.replace(/^\/\//, "https://"));
  return url?.protocol === "https:" ? marked(url.href) : address;
}
