// Ada gets her key back, and the computer is killed in the middle of it.

import { lockKeychain, unlockKeychain } from "../stand-ins/host-processes.ts";
import { backup, PASSPHRASE, signIn, takeKeyUp, testKeyEvents } from "../stand-ins/key-events.ts";

testKeyEvents([
  {
    name: "restores a backup on a new computer",
    computer: "ada-new",
    async event(ada) {
      await signIn(ada);
      // Where the vault is ready already, the import is skipped, so the event can run again on the
      // same computer.
      if ((await ada.page.accountStatus()).vaultReady) return;
      await ada.page.syncImportBackup(backup, PASSPHRASE);
    },
  },
  {
    name: "signs in while her keychain is locked",
    before: (house) => lockKeychain(house.profile("ada")),
    event: takeKeyUp,
    meanwhile: (house) => unlockKeychain(house.profile("ada")),
  },
  {
    name: "takes her key up once the keychain opens",
    // Ada goes through the step once with the keychain locked and quits before it opens, so the
    // event itself starts from what that run left in her profile.
    async before(house) {
      lockKeychain(house.profile("ada"));
      const ada = await house.start("ada");
      await takeKeyUp(ada);
      await ada.quit();
      unlockKeychain(house.profile("ada"));
    },
    event: takeKeyUp,
  },
]);
