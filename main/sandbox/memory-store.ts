// A document store for trial runs, which is gone afterwards.

import type { Document } from "../../shared/documents.ts";
import { DEFAULT_SPACE } from "../documents/document-store.ts";
import { PluginError } from "../lib/errors.ts";
import type { ScriptStore } from "./capability-api.ts";

/**
 * The g flag is required, because matchAll throws on a pattern without it. The group needs at
 * least one character, so "[[]]" is no link, while "[[ Plan ]]" yields " Plan ", which
 * linkedTitles then trims.
 */
const WIKI_LINK = /\[\[([^\]]+)\]\]/g;

/**
 * The map and the counter live in this call's closure, so two stores share nothing and each one
 * starts again at mem-1.
 */
export function memoryStoreApi(): ScriptStore {
  const documents = new Map<string, Document>();
  let created = 0;

  const require = (id: string) => {
    const document = documents.get(id);
    if (!document) throw new PluginError(`no document with id ${id}`);
    return document;
  };
  const isTitle = (document: Document, title: string) =>
    document.title.toLowerCase() === title.toLowerCase();
  const linkedTitles = ({ body }: Document) =>
    [...body.matchAll(WIKI_LINK)].map(([, title = ""]) => title.trim());

  return {
    create({ type, title, space = DEFAULT_SPACE, body = "", data = {}, tags = [] }) {
      const now = new Date().toISOString();
      // The counter only goes up, so the id of a deleted document is not given out again: after
      // mem-1 and mem-2, deleting mem-2 makes the next one mem-3.
      const id = `mem-${++created}`;
      const document = { id, space, type, title, body, data, tags, createdAt: now, updatedAt: now };
      documents.set(id, document);
      return document;
    },
    get: (id) => documents.get(id),
    update(id, { title, body, data, tags, space }) {
      const old = require(id);
      // A new object replaces the old one, so a document returned earlier keeps its former title
      // and body. Because of ??, an omitted or null field keeps its value, while an empty text or
      // list does replace it.
      const document = {
        ...old,
        title: title ?? old.title,
        body: body ?? old.body,
        data: data ?? old.data,
        tags: tags ?? old.tags,
        space: space ?? old.space,
        updatedAt: new Date().toISOString(),
      };
      // Setting a key that exists keeps its place in the map, so an update doesn't change the
      // order in which list and search return documents.
      documents.set(id, document);
      return document;
    },
    delete: (id) => documents.delete(id),
    list: ({ type, space, tag, title, limit } = {}) =>
      [...documents.values()]
        .filter(
          (document) =>
            (type === undefined || document.type === type) &&
            (space === undefined || document.space === space) &&
            (tag === undefined || document.tags.some((own) => own.toLowerCase() === tag)) &&
            (title === undefined || isTitle(document, title)),
        )
        .slice(0, limit),
    search(query, { types, space, limit } = {}) {
      const wanted = query.toLowerCase();
      return [...documents.values()]
        .filter(
          (document) =>
            (!types || types.includes(document.type)) &&
            (space === undefined || document.space === space),
        )
        .flatMap(({ id, space, type, title, body, data }) => {
          // The data is searched as JSON, so its keys can be hits as well as its values.
          const text = `${title}\n${body}\n${JSON.stringify(data)}`;
          const at = text.toLowerCase().indexOf(wanted);
          if (at < 0) return [];
          // The snippet has up to 40 characters on both sides of the hit. A 4-letter query found
          // at 100 gives the slice from 60 to 144; found at 10, it starts at 0, since a negative
          // start would count from the end.
          const snippet = text.slice(Math.max(0, at - 40), at + wanted.length + 40).trim();
          return [{ id, space, type, title, snippet }];
        })
        .slice(0, limit);
    },
    links(id) {
      const document = require(id);
      const all = [...documents.values()];
      return {
        outgoing: linkedTitles(document).map((title) => {
          // Titles need not be unique, so the first match in order of creation is taken. A link to
          // a title that nobody has stays in the list, with its title alone.
          const target = all.find((other) => isTitle(other, title));
          return target ? { id: target.id, title: target.title, type: target.type } : { title };
        }),
        incoming: all
          .filter(
            (other) =>
              other.id !== id && linkedTitles(other).some((title) => isTitle(document, title)),
          )
          .map(({ id, title, type }) => ({ id, title, type })),
      };
    },
  };
}
