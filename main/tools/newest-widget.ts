import type { UiView } from "../../shared/ui-views.ts";

/** A summary for the dashboard: how many documents there are, and the newest of them. */
export function newestWidget(
  docType: string,
  label: string,
  itemSummary: string,
  orderBy = "updatedAt",
): UiView["widget"] {
  return {
    components: [
      { kind: "stat", source: { docType }, label, aggregate: "count" },
      { kind: "list", source: { docType, orderBy, direction: "desc", limit: 3 }, itemSummary },
    ],
  };
}
