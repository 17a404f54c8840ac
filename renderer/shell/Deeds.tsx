import type { Deed, TextChange } from "../../shared/grants.ts";
import { matchItems } from "../../shared/text-diff.ts";
import "./grant-dialog.css";

/** What the assistant wants to do. Changed texts are shown before and after, with marked words. */
export function Deeds({ deeds }: { deeds: readonly Deed[] }) {
  return (
    <ul className="stack loose">
      {deeds.map(({ deed, changes = [] }, at) => (
        <li key={at}>
          <strong>{deed}</strong>
          {changes.map((change, at) => (
            <Change key={at} {...change} />
          ))}
        </li>
      ))}
    </ul>
  );
}

function Change({ before, after }: TextChange) {
  const [old, now] = [wordsOf(before), wordsOf(after)];
  const same = matchItems(old, now);
  const stays = new Set(same.values());
  return (
    <dl className="deed-change">
      {before && <dt>{after ? "Before" : "Removed"}</dt>}
      {before && <dd>{marked("del", old, (at) => same.has(at))}</dd>}
      {after && <dt>{before ? "After" : "Added"}</dt>}
      {after && <dd>{marked("ins", now, (at) => stays.has(at))}</dd>}
    </dl>
  );
}

const wordsOf = (text: string) => text.match(/\S+|\s+/g) ?? [];

/** The text, with one mark for all words in a row that the other text doesn't have. */
function marked(Mark: "del" | "ins", words: string[], isSame: (at: number) => boolean) {
  const runs: { text: string; isSame: boolean }[] = [];
  for (const [at, word] of words.entries()) {
    const last = runs.at(-1);
    if (last?.isSame === isSame(at)) last.text += word;
    else runs.push({ text: word, isSame: isSame(at) });
  }
  return runs.map(({ text, isSame }, at) => (isSame ? text : <Mark key={at}>{text}</Mark>));
}
