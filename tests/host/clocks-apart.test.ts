// Two computers of one person have different clocks. Each is a process of its own.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, expect, test } from "vitest";
import { alarmOn, computeNextFireAt } from "../../shared/alarms.ts";
import { startTimer } from "../../shared/timers.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, sendKey } from "../stand-ins/device.ts";
import { HostProcess } from "../stand-ins/host-processes.ts";

const server = await startTestServer();
afterAll(() => server.close());

const opened: { host: HostProcess; profile: string }[] = [];
// splice empties the list, so the next test finds its own first computer at index 0. A profile is
// removed after its process has ended, and `force` tolerates a folder that is already gone, as two
// entries can share one profile.
afterEach(async () => {
  for (const { host, profile } of opened.splice(0)) {
    host.kill();
    await host.ended;
    rmSync(profile, { recursive: true, force: true });
  }
});

async function computer(email: string, clockErrorMs: number): Promise<HostProcess> {
  const profile = mkdtempSync(join(tmpdir(), "clocks-"));
  const options = { profile, email, environment: server.settings, clockErrorMs };
  const host = await HostProcess.start(options);
  opened.push({ host, profile });
  return host;
}

const MINUTE_MS = 60_000;
/**
 * The desk's clock differs from the laptop's by this much. A negative number puts the desk behind.
 */
const cases = [
  { name: "equal", aheadMs: 0 },
  { name: "ten minutes apart", aheadMs: 10 * MINUTE_MS },
  { name: "two hours apart", aheadMs: -120 * MINUTE_MS },
];
for (const { name, aheadMs } of cases) {
  test(`with clocks ${name}, timers and alarms ring once on each computer, also for one that is off`, async () => {
    // Gives each case an account of its own on the shared server, so documents of one case can't
    // ring in another.
    const email = `${name.replaceAll(" ", "-")}@home.example`;
    const [laptop, desk] = [await computer(email, 0), await computer(email, aheadMs)];
    await laptop.page.accountSignInWithGoogle({ deviceName: "laptop" });
    await laptop.page.accountSetupVault();
    await desk.page.accountSignInWithGoogle({ deviceName: "desk" });
    await sendKey(laptop, desk);
    await eventually(async () =>
      expect((await desk.page.workspaceState()).activeId).not.toBeNull(),
    );

    const timer = (title: string, seconds: number) => ({
      type: "timer",
      title,
      data: startTimer(seconds * 1000, Date.now()),
    });
    // The alarm is set by the desk's clock, six seconds ahead of what that shows. If it is
    // 12:00:00 on the laptop and the desk is ten minutes ahead, the alarm is for 12:10:06, and the
    // laptop must still ring it after about six seconds.
    const at = new Date(Date.now() + aheadMs + 6_000);
    const [hour, minute, second] = [at.getHours(), at.getMinutes(), at.getSeconds()];
    const nextFireAt = computeNextFireAt(hour, minute, second, [], Date.now() + aheadMs);
    const alarm = { status: "enabled", hour, minute, second, days: [], nextFireAt };
    const begunMs = Date.now();
    await laptop.page.docsCreate(timer("Eggs", 6));
    await desk.page.docsCreate({ type: "alarm", title: "Up", data: alarm });
    // Reduces each notification to the title in it. Because whole lists are compared, a second
    // ring for "Eggs" would fail the test just as a missing one would.
    const rung = async (host: HostProcess) =>
      (await host.call<string[]>("notifications")).map((text) => /Eggs|Up|Tea/.exec(text)?.[0]);
    await eventually(async () => {
      for (const host of [laptop, desk]) {
        expect((await rung(host)).sort()).toEqual(["Eggs", "Up"]);
      }
    });
    // Both were due after six seconds. Ringing much sooner would mean that a computer took the
    // other's time for one already past.
    expect(Date.now() - begunMs).toBeGreaterThan(4_500);

    await laptop.page.docsCreate(timer("Tea", 5));
    // The desk must have Tea beside Eggs before the laptop is killed, or it could not ring it
    // alone.
    await eventually(async () =>
      expect(await desk.page.docsList({ type: "timer" })).toHaveLength(2),
    );
    laptop.kill();
    await eventually(async () => expect(await rung(desk)).toContain("Tea"));
    // Compares the whole list again, so Eggs and Up must not have rung a second time meanwhile.
    expect((await rung(desk)).sort()).toEqual(["Eggs", "Tea", "Up"]);
  });
}

test("an alarm that was set by a wrong clock keeps its hour when that is put right", async () => {
  const [email, aheadMs] = ["put-right@home.example", 120 * MINUTE_MS];
  const wrong = await computer(email, aheadMs);
  await wrong.page.accountSignInWithGoogle({ deviceName: "laptop" });
  await wrong.page.accountSetupVault();
  await eventually(async () => expect((await wrong.page.workspaceState()).activeId).not.toBeNull());
  await wrong.page.syncNow();
  // Twelve hours away, so that the alarm can't ring during the test, not even by a clock that is
  // two hours ahead. At 15:30 this gives 3:00.
  const time = { hour: (new Date().getHours() + 12) % 24, minute: 0, second: 0, days: [] };
  const data = alarmOn(time, Date.now() + aheadMs);
  await wrong.page.docsCreate({ type: "alarm", title: "Up", data });
  await wrong.quit();

  const { profile } = opened[0]!;
  // The same profile without a clock error: the computer restarts with its clock put right and
  // finds the alarm that it stored before.
  const host = await HostProcess.start({ profile, email, environment: server.settings });
  opened.push({ host, profile });
  await host.page.syncNow();
  const [alarm] = await eventually(() => host.page.docsList({ type: "alarm" }));
  expect(alarm!.data).toMatchObject(data);
});
