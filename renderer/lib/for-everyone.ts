// What is deleted here is gone for everyone who has it. Each sentence about a deletion ends with
// this then: the question before it, or the message that offers to take it back.

/** " for everyone who has it", or nothing for what only this account has. */
export async function forEveryone(docId: string, what = "it"): Promise<string> {
  const isWithOthers = await assistant.shareIsWithOthers(docId).catch(() => false);
  return isWithOthers ? ` for everyone who has ${what}` : "";
}
