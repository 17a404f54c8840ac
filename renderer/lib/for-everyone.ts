/** " for everyone who has it", or nothing if only this account has it. */
export async function forEveryone(docId: string, what = "it"): Promise<string> {
  const isWithOthers = await assistant.shareIsWithOthers(docId).catch(() => false);
  return isWithOthers ? ` for everyone who has ${what}` : "";
}
