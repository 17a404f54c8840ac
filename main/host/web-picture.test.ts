import { expect, test } from "vitest";
import { readWebPicture } from "./web-picture.ts";

test("only a picture gets into a note", async () => {
  const answering = (type: string) => () =>
    Promise.resolve(new Response("cat", { headers: { "content-type": type } }));
  const address = "https://pictures.example/cat.png";
  expect(await readWebPicture(address, answering("image/png; q=1"))).toBe(
    `data:image/png;base64,${btoa("cat")}`,
  );
  await expect(readWebPicture(address, answering("text/html"))).rejects.toThrow("no picture");
});
