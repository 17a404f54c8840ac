/*
 * Follows notices from being shown through being dismissed and recalled to being withdrawn. The
 * banner and the recall button share no props: both depend on the module state in interrupts.ts,
 * which outlasts each mounted page.
 */
import { expect, test } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { BannerDismiss, InterruptRecall } from "../parts/InterruptButtons.tsx";
import { dismissInterrupt, useVisibleInterrupts } from "./interrupts.ts";

function Banner({ devices }: { devices: Record<string, string> }) {
  const shown = useVisibleInterrupts("device-request", Object.entries(devices), ([id, label]) => ({
    id,
    label,
  }));
  return shown.map(([id, label]) => (
    <div key={id}>
      {label}
      <BannerDismiss
        label={`Hide ${id}`}
        onDismiss={() => dismissInterrupt("device-request", id)}
      />
    </div>
  ));
}

test("notices put aside wait behind one button, until they are withdrawn", async () => {
  const page = await mountPage(null);
  const show = async (devices: Record<string, string>) => {
    await page.unmount();
    return mountPage(
      <>
        <Banner devices={devices} />
        <InterruptRecall />
      </>,
    );
  };
  // The recall title below lists the labels in the order in which the notices came, which is the
  // order of these keys.
  const both = await show({ a: "Phone needs your data", b: "Tablet needs your data" });
  await both.click("Hide a");
  expect(both.button("1 hidden notice. Show again.").textContent).toBe("");
  await both.click("Hide b");
  const recall = both.button("2 hidden notices. Show again.");
  expect(recall.title).toBe("Phone needs your data · Tablet needs your data — click to show again");
  await both.settle(() => recall.click());
  expect(both.text()).toContain("Phone needs your data");

  await both.click("Hide a");
  // Unmounting reports an empty list for this kind, which also forgets that "a" was dismissed. The
  // same id therefore counts as a new notice when it is mounted again.
  await both.unmount();
  const again = await show({ a: "Phone needs your data" });
  expect(again.text()).toContain("Phone needs your data");
});
