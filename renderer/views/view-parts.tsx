// What the components of plugins' screens share: the context, the frame around each, and the time.

import { useEffect, useState, type ReactNode } from "react";
import type { BackendEventType } from "../../bridge/events.ts";
import type { Document, DocumentEdit } from "../../shared/documents.ts";
import type { UiComponent, UiTemplate } from "../../shared/ui-views.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { changeDocument } from "../lib/document-changes.ts";
import { errorText } from "../lib/error-text.ts";
import { useDocs } from "../lib/use-docs.ts";
import { Button } from "../parts/Button.tsx";
import { Empty } from "../parts/Empty.tsx";
import { Loading } from "../parts/Loading.tsx";
import { templateTicks } from "./view-values.ts";

export interface UiViewContext {
  icon: ReactNode;
  /** The document type after which the screen is named. */
  docType: string;
  /** The id of the document that is being edited in the form. */
  editingId: string | undefined;
  onError: (message: string) => void;
  /** These two are only given if the screen has a form. */
  onEdit?: (doc: Document) => void;
  formDocType?: string;
  refreshOn?: readonly string[];
}

/** Each change starts from the result of the last one, so quick clicks all count. */
export function patchDoc(
  { onError }: Pick<UiViewContext, "onError">,
  id: string,
  change: (doc: Document) => DocumentEdit,
): void {
  changeDocument(id, change).catch((failure: unknown) => onError(errorText(failure)));
}

export function deleteDoc({ onError }: UiViewContext, id: string): void {
  assistant.docsDelete(id).catch((failure: unknown) => onError(errorText(failure)));
}

export function isEditable(context: UiViewContext, doc: Document): boolean {
  return context.onEdit !== undefined && doc.type === context.formDocType;
}

interface BlockProps {
  component: UiComponent;
  context: UiViewContext;
  children: (docs: Document[]) => ReactNode;
}

/** The frame of a component, around its documents. */
export function Block({ component, context, children }: BlockProps) {
  const { source, heading } = component;
  const { docs, loaded, error } = useDocs(
    source.docType,
    context.refreshOn as readonly BackendEventType[] | undefined,
  );
  if (error) return <p className="field-hint">{error}</p>;
  const types = [source.docType].flat();
  // If all documents have the type of the screen, it isn't repeated for each.
  const isMixed = types.some((type) => type !== context.docType);
  return (
    <section className="schema-block" data-kind={component.kind}>
      {(heading || isMixed) && (
        <header>
          {heading && <h2>{heading}</h2>}
          {isMixed && <SourceBadge types={types.join(" + ")} icon={context.icon} />}
        </header>
      )}
      {loaded ? children(docs) : <Loading />}
    </section>
  );
}

function SourceBadge({ types, icon }: { types: string; icon: ReactNode }) {
  return (
    <span className="schema-source" title={`Data source: ${types} documents`}>
      {icon} {types}
    </span>
  );
}

/** It changes every second if one of the templates contains a countdown. */
export function useTick(...templates: (UiTemplate | undefined)[]): number {
  const [nowMs, setNowMs] = useState(Date.now);
  const intervalMs = templates.some(templateTicks) ? 1_000 : 30_000;
  useEffect(() => {
    const timer = setInterval(() => setNowMs(Date.now()), intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs]);
  // What was just saved would otherwise be in the future, and a filter by time might hide it.
  useBridgeEvent(["docs-changed"], () => setNowMs(Date.now()));
  return nowMs;
}

export const NothingYet = () => <Empty text="Nothing here yet." />;

const STEP = 200;

/** Shows the first documents and a button for more, because a plugin may have thousands. */
export function Stepwise({
  docs,
  children,
}: {
  docs: readonly Document[];
  children: (shown: readonly Document[]) => ReactNode;
}) {
  const [limit, setLimit] = useState(STEP);
  return (
    <>
      {children(docs.slice(0, limit))}
      {docs.length > limit && (
        <Button small look="quiet" onClick={() => setLimit(limit + STEP)}>
          Show more ({docs.length - limit})
        </Button>
      )}
    </>
  );
}
