/*
 * Mounts a component that throws next to a plain paragraph, and checks that the error's message
 * appears while the paragraph stays.
 */
import { expect, test, vi } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { Boundary } from "./Boundary.tsx";

function Broken(): never {
  throw new Error("no such chunk");
}

test("a part that fails says so and leaves the rest of the window alone", async () => {
  // React also logs errors that a boundary catches, which would clutter the test output.
  vi.spyOn(console, "error").mockImplementation(() => {});
  const page = await mountPage(
    <>
      <Boundary>
        <Broken />
      </Boundary>
      <p>Still here</p>
    </>,
  );
  expect(page.text()).toContain("This part of the window failed: no such chunk");
  expect(page.text()).toContain("Still here");
  page.button("Retry");
  vi.restoreAllMocks();
});
