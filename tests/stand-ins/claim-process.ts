// A process that tries to lock a profile and prints whether it succeeded: "held", or "handed over".
// If it succeeds, it runs until it is killed.

import { claimInstance } from "../../main/shell/single-instance.ts";

const claim = await claimInstance(process.argv[2]!, []);
process.stdout.write(claim ? "held" : "handed over");
if (claim) setInterval(() => {}, 60_000);
