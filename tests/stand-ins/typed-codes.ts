// The person in front of all computers of a test. When one of them adds another, they type on each the
// code that the other one shows. They may have to try the codes of several computers.

import type { ActionRequest, UserAnswer } from "../../shared/grants.ts";

export type CodeQuestion = Pick<ActionRequest, "shownCode" | "expectedCode" | "asksForCode">;

interface Screen {
  computer: object;
  question: CodeQuestion;
  answer: (answer: UserAnswer) => void;
}

const screens = new Map<string, Screen>();
/** The answers that a computer has taken. The new one may ask again until the key has come. */
const taken = new Set<string>();
const tried = new WeakMap<object, Set<string>>();

export function showCode(id: string, screen: Screen): void {
  screens.set(id, screen);
  for (const [asking, { computer, question, answer }] of screens) {
    if (question.expectedCode) continue;
    const senders = [...screens].filter(([, sender]) => sender.question.expectedCode);
    if (question.asksForCode) {
      const known = tried.get(computer) ?? new Set();
      const codes = senders.map(([, sender]) => sender.question.shownCode!);
      const code = codes.find((one) => !known.has(one));
      if (!code) continue;
      tried.set(computer, known.add(code));
      screens.delete(asking);
      answer(code);
      continue;
    }
    const sender = senders.find(([, other]) => other.question.expectedCode === question.shownCode);
    screens.delete(asking);
    if (sender && screens.delete(sender[0])) {
      taken.add(question.shownCode!);
      sender[1].answer(true);
    }
    setTimeout(() => answer(taken.has(question.shownCode!)), 20);
  }
}

export function hideCode(id: string): void {
  screens.delete(id);
}
