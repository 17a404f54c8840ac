// Recognises lists that were copied from word processors. There, each item is a separate paragraph
// that says to which list and level it belongs.

interface Item {
  element: HTMLElement;
  level: number;
  /** All items of a list have the same value here. */
  list: string;
  /** Undefined for a list with bullets. */
  number: number | undefined;
}

const NUMBER = /^[\s(]*(?:(\d+)|[a-z]+)[.)]/i;

/** A checkbox that was written as a character, and whether it is ticked. */
export const BOX = /^\s*(?:☐|([☑☒])|\[(?: |(x))\](?=\s))\s*/i;

export function tidyLists(page: Document): void {
  page.querySelectorAll("ul > ul, ul > ol, ol > ul, ol > ol").forEach(liftFirstList);
  [...page.querySelectorAll("p:not(li *, table *) > br")].reverse().forEach(endBeforeBox);
  const items = [...page.querySelectorAll<HTMLElement>("p, li[data-aria-level]")].flatMap(
    (element) => itemOf(element) ?? [],
  );
  let open: { list: HTMLElement; item: Item }[] = [];
  let last: HTMLElement | undefined;
  for (const item of items) {
    const { element, level, number } = item;
    const block = wrapperOf(element);
    if (last?.nextElementSibling !== block) open = [];
    while (open.length && open.at(-1)!.item.level > level) open.pop();
    const same = open.at(-1);
    const goesOn =
      same?.item.level === level &&
      same.item.list === item.list &&
      (same.item.number === undefined) === (number === undefined);
    if (same?.item.level === level && !goesOn) open.pop();
    if (!goesOn) {
      const list = page.createElement(number === undefined ? "ul" : "ol");
      if (number !== undefined && number > 1) list.setAttribute("start", String(number));
      const around = open.at(-1)?.list.lastElementChild;
      if (around) around.append(list);
      else block.before(list);
      open.push({ list, item });
      if (!around) last = list;
    }
    const entry = page.createElement("li");
    for (const name of ["role", "aria-checked"]) {
      const value = element.getAttribute(name);
      if (value !== null) entry.setAttribute(name, value);
    }
    entry.append(...element.childNodes);
    open.at(-1)!.list.append(entry);
    block.remove();
  }
}

/** In a copy that began with nested items, these replace the missing item above them. */
function liftFirstList(list: Element): void {
  if (list.previousElementSibling) return;
  const around = list.parentElement!;
  if (list.tagName === around.tagName) return list.replaceWith(...list.childNodes);
  around.before(list);
  if (!around.childElementCount) around.remove();
}

/** In mails, each line of a paragraph may have a checkbox, so the paragraph is split there. */
function endBeforeBox(end: Element): void {
  if (!BOX.test(end.nextSibling?.textContent ?? "")) return;
  const rest = end.ownerDocument.createElement("p");
  while (end.nextSibling) rest.append(end.nextSibling);
  end.parentElement!.after(rest);
  end.remove();
}

function itemOf(element: HTMLElement): Item | undefined {
  const online = element.dataset["ariaLevel"];
  if (online) {
    const isNumbered = element.parentElement?.tagName === "OL";
    const number = isNumbered
      ? Number(element.parentElement?.getAttribute("start") ?? 1)
      : undefined;
    return { element, level: Number(online), list: element.dataset["listid"] ?? "", number };
  }
  const place = /mso-list:\s*(l\d+)\s+level(\d+)/.exec(element.getAttribute("style") ?? "");
  if (!place) {
    // If a checkbox is only a character, its lines aren't a list yet.
    const isTask = BOX.test(element.textContent) && !element.closest("li");
    return isTask ? { element, level: 1, list: "", number: undefined } : undefined;
  }
  const marks = [...element.querySelectorAll<HTMLElement>("[style*='mso-list']")].filter((mark) =>
    /mso-list:\s*ignore/i.test(mark.getAttribute("style") ?? ""),
  );
  // Only the sign before an item shows whether the list is numbered.
  const number = NUMBER.exec(marks[0]?.textContent ?? "");
  for (const mark of marks) mark.remove();
  return {
    element,
    level: Number(place[2]),
    list: place[1]!,
    number: number ? Number(number[1] ?? 1) : undefined,
  };
}

/** If an item is alone in a list of its own, this returns that list. */
function wrapperOf(element: HTMLElement): HTMLElement {
  let block = element;
  if (element.tagName !== "LI") return block;
  while (
    block.parentElement &&
    block.parentElement.tagName !== "BODY" &&
    block.parentElement.children.length === 1
  ) {
    block = block.parentElement;
  }
  return block;
}
