/*
 * These tests drive the list tools through a fresh set of tools for each test: call runs a tool
 * and yields its answer, refusal yields the message of one that is turned down. Where the answers
 * don't show enough, a test reads or changes the document in the store directly. Together they fix
 * how an item is found by its text, how adding, ticking, sorting and removing treat the items
 * already there, and when a list may be left unnamed.
 */
import { expect, test } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";

test("a list is filled, checked off and emptied by what its items say", async () => {
  const { call, store } = await openTools();
  const created = await call("list_create", { title: "Shop", items: ["MILK", "Oat milk"] });
  expect(created).toMatchObject({ remaining: 2 });
  // The tools know nothing of this extra field. It is put in so that the last line of the test can
  // show that adding, ticking and removing all keep the rest of the data.
  store.update(created.id, { data: { ...store.get(created.id)?.data, icon: "🛒" } });

  // "milk" meets "MILK" and adds nothing, while both "eggs" stay, because new items are compared
  // only with those from before the call.
  const added = await call("list_add", { title: "shop", items: ["milk", "Bread", "eggs", "eggs"] });
  const texts = added.items.map(({ text }: { text: string }) => text);
  expect(texts).toEqual(["MILK", "Oat milk", "Bread", "eggs", "eggs"]);

  // The whole text wins over a part, so "Oat milk" doesn't make "milk" ambiguous.
  const checked = await call("list_check", { title: "Shop", item: "milk" });
  expect(checked).toMatchObject({
    remaining: 4,
    items: [{ text: "MILK", done: true }, {}, {}, {}, {}],
  });
  expect(await call("list_check", { title: "Shop", item: "milk", done: false })).toMatchObject({
    remaining: 5,
  });
  expect(await call("list_remove", { title: "Shop", item: "oat" })).toMatchObject({
    removed: "Oat milk",
    remaining: 4,
  });
  expect(await call("list_list")).toEqual({
    lists: [{ id: created.id, title: "Shop", total: 4, remaining: 4 }],
  });
  expect(store.get(created.id)?.data.icon).toBe("🛒");
});

test("what was bought last week can be wanted, and bought, again", async () => {
  const { call, store } = await openTools();
  const { id } = await call("list_create", { title: "Shop", items: ["Milk", "Eggs"] });
  await call("list_check", { title: "Shop", item: "milk" });
  // Adding an item that is ticked opens it again in its old place and with its old spelling.
  expect(await call("list_add", { title: "Shop", items: ["milk"] })).toMatchObject({
    items: [{ text: "Milk", done: false }, { text: "Eggs" }],
  });
  // Scripts may have added a new item beside the old one.
  const [old, wanted] = [true, false].map((done) => ({ text: "Milk", done }));
  // The ticked one stands first on purpose: if ticking took the first match, one item would remain
  // open.
  store.update(id, { data: { items: [old, wanted] } });
  const bought = await call("list_check", { title: "Shop", item: "milk" });
  expect(bought).toMatchObject({ remaining: 0 });
});

test("putting a list in order loses neither items nor words nor ticks", async () => {
  const { call, refusal } = await openTools();
  const items = ["Soap", { text: "Milk (no lactose!)", done: true }, "Tea", "Pears"];
  await call("list_create", { title: "Shop", items });
  // The named items are at 3 and 1, the others follow as 0 and 2. "milk" is only a part of its
  // item's text, yet enough to find it.
  const order = { title: "Shop", sort: true, items: ["Pears", "milk"] };
  expect(await call("list_add", order)).toMatchObject({
    items: ["Pears", "Milk (no lactose!)", "Soap", "Tea"].map((text) => ({
      text,
      done: text.startsWith("Milk"),
    })),
  });
  // Sorting never adds, so an unknown text is an error here.
  expect(await refusal("list_add", { ...order, items: ["Bread"] })).toContain("no item matching");
});

test("what is there already can be ticked from the start", async () => {
  const { call } = await openTools();
  const items = [{ text: "Scarf", done: true }, { text: "Book" }];
  const presents = await call("list_create", { title: "Presents", items });
  expect(presents).toMatchObject({ remaining: 1, items: [{ done: true }, { done: false }] });
});

test("an unclear item or a taken name is refused", async () => {
  const { call, refusal } = await openTools();
  await call("list_create", { title: "Drinks", items: ["Silk tea", "Green tea"] });
  await call("list_create", { title: "Food", items: ["Steak"] });
  // Each entry holds the tool, its arguments and a piece of the expected message. The first shows
  // that neither other capitals nor another space make a title free.
  const refusals: [string, object, string][] = [
    [
      "list_create",
      { title: "drinks", space: "work" },
      'list "drinks" already exists: use list_add',
    ],
    [
      "list_check",
      { title: "Drinks", item: "tea" },
      '"tea" matches multiple items in "Drinks": Silk tea, Green tea',
    ],
    // "tea" must not remove the steak.
    ["list_remove", { title: "Food", item: "tea" }, 'in list "Food". There is: Steak'],
    ["list_remove", { title: "Drinks", item: "gin" }, 'no item matching "gin" in list "Drinks"'],
    ["list_show", { id: "gone" }, "no list with id gone"],
  ];
  for (const [tool, args, message] of refusals) {
    expect(await refusal(tool, args)).toContain(message);
  }
});

test("the list is none in particular, also where one is called so", async () => {
  const { call, refusal } = await openTools();
  for (const title of ["Shopping", "Packing list"]) await call("list_create", { title });
  // Neither word may select a list, not even "list" with "Packing list" there. The refusal has to
  // name the lists to choose from.
  for (const title of ["list", "Einkaufsliste"]) {
    expect(await refusal("list_add", { title, items: ["Tea"] })).toContain('"Shopping"');
  }
});

test("where there is only one list, it is meant", async () => {
  const { call, refusal } = await openTools();
  await call("list_create", { title: "Shopping", items: ["Milk"] });
  expect(await call("list_check", { item: "milk" })).toMatchObject({ title: "Shopping" });
  const wrongKind = await refusal("note_delete", { title: "shopping" });
  expect(wrongKind).toMatch(/of type list .* deleting .* the user can/);
  // With a second list, leaving out the name is no longer enough.
  await call("list_create", { title: "Trip" });
  expect(await refusal("list_check", { item: "milk" })).toMatch("provide id or title");
});
