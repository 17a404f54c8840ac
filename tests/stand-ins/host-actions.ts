// The actions of the screens, done by the host's own code with the documents of a fake bridge.

import { planningActions } from "../../main/host/backend/planning-actions.ts";
import { aDocument, type FakeBridge } from "./fake-bridge.ts";

export function answerActions({ docs, answer }: FakeBridge): void {
  const put = (doc: ReturnType<typeof aDocument>) => {
    docs.set(doc.id, doc);
    return doc;
  };
  const store = {
    list: ({ type }: { type?: string } = {}) =>
      [...docs.values()].filter((doc) => !type || doc.type === type),
    get: (id: string) => docs.get(id),
    create: (input: object) => put(aDocument({ id: crypto.randomUUID(), type: "", ...input })),
    update: (id: string, patch: object) => put({ ...docs.get(id)!, ...patch }),
    delete: (id: string) => docs.delete(id),
    transaction: <Result>(work: () => Result) => work(),
  };
  answer(planningActions(store, () => {}));
}
