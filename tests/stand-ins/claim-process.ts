// A process that wants a profile, and says whether it got it: "held", or "handed over".
// The one that holds it stays until it is killed.

import { claimInstance } from "../../main/shell/single-instance.ts";

const claim = await claimInstance(process.argv[2]!, []);
process.stdout.write(claim ? "held" : "handed over");
if (claim) setInterval(() => {}, 60_000);
