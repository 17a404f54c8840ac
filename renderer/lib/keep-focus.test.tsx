/*
 * Checks where keepFocus moves the focus when the focused button is removed.
 */
import { expect, test } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { keepFocus } from "./keep-focus.ts";

test("after a deletion the keyboard stands on nothing that deletes", async () => {
  const button = (name: string) => document.querySelector<HTMLElement>(`.${name}`)!;
  const page = await mountPage(
    <main>
      <div>
        <button className="confirm" />
        <button className="danger" />
        <button className="close" />
      </div>
    </main>,
  );
  const stop = keepFocus();
  button("confirm").focus();
  // The danger button moves up into the empty place, but stopNear passes over it and takes the
  // next one. Settling gives the MutationObserver time to run.
  await page.settle(() => button("confirm").remove());
  expect(document.activeElement).toBe(button("close"));
  stop();
});
