// Ada begins anew with another key, which ends all sharing, and the computer is killed in the middle
// of it.

import {
  ADA,
  beginAnew,
  inviteAndJoin,
  invitedAgain,
  isOpen,
  joinAll,
  quit,
  resetKeychain,
  testKeyEvents,
} from "../stand-ins/key-events.ts";

// In each entry `before` prepares the house, `event` is the work during which the computer is
// killed, and `ended` says what is expected afterwards.
testKeyEvents([
  {
    name: "begins anew after her keychain was reset",
    before: resetKeychain,
    event: beginAnew,
    ended: { isNews: true },
  },
  {
    name: "begins anew after her account was erased",
    async before({ server }) {
      const { transport } = await server.signIn(ADA);
      await transport.deleteAccount();
    },
    async event(ada) {
      // The account no longer exists, so the refresh may fail. Its error is dropped, and the
      // status read next decides whether a sign-out is needed before Ada begins anew.
      await ada.page.accountRefresh().catch(() => {});
      const { sessionEnded } = await ada.page.accountStatus();
      if (sessionEnded) await ada.page.accountSignOut({ force: true });
      await beginAnew(ada);
    },
    ended: { isNews: true },
  },
  {
    name: "invites and joins again after a fresh start",
    before: async (house) => quit(await invitedAgain(house)),
    event: inviteAndJoin,
    ended: { isNews: false },
  },
  {
    name: "lets people in again after a fresh start",
    async before(house) {
      // Ada joins in first and quits, then Ben does the same, so both profiles are closed when the
      // event starts.
      const people = await invitedAgain(house);
      await inviteAndJoin(people.ada);
      await people.ada.quit();
      await joinAll(people.ben);
      await people.ben.quit();
    },
    async event(ada) {
      await isOpen(ada);
      await joinAll(ada);
    },
    ended: { isNews: false },
  },
]);
