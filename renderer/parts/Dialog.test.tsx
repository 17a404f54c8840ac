/*
 * Mounts an open dialog with a password field, moves the focus to an input outside it, and expects
 * the focus to be back in that field at once.
 */
import { expect, test } from "vitest";
import { createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { Dialog } from "./Dialog.tsx";

test("a field that appears behind a dialog doesn't get the password that is typed there", async () => {
  await mountPage(
    <Dialog title="Set a password">
      <input id="password" />
    </Dialog>,
    createFakeBridge([]),
  );
  const behind = document.body.appendChild(document.createElement("input"));
  // The dialog's focusin listener runs inside this call, so the next line needs no wait.
  behind.focus();
  expect(document.activeElement?.id).toBe("password");
  behind.remove();
});
