/** Finds visitors who may be the same person, with the reason. */
import type { MergeSuggestionJson } from "#schema/supportcenter/visitor/merge_pb.js";
import type { MergeSignalJson, VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import type { Context } from "../../core/context.ts";
import { fold } from "../../core/filter.ts";
import { visitorsOf } from "./contacts.ts";

/**
 * Collects candidates for one visitor with a few queries, then compares each pair again in memory
 * to say why they match. The queries fill a map keyed by id, from which the visitor himself and
 * contacts already merged are dropped. signalsOf turns each remaining pair into signals, and these
 * weights rank the candidates. Nothing is merged or stored here.
 */
const weight = {
  MERGE_CONFIDENCE_HIGH: 3,
  MERGE_CONFIDENCE_MEDIUM: 2,
  MERGE_CONFIDENCE_LOW: 1,
  MERGE_CONFIDENCE_UNSPECIFIED: 0,
} as const;

function signalsOf(visitor: VisitorJson, other: VisitorJson): MergeSignalJson[] {
  // An empty field of the visitor never matches, so two records without a telephone are not paired
  // by that lack.
  const same = (name: "personId" | "phone" | "email" | "company") =>
    Boolean(visitor[name]) && fold(visitor[name]!) === fold(other[name] ?? "");
  const signals: MergeSignalJson[] = [];
  if (same("personId"))
    signals.push({
      kind: "person",
      confidence: "MERGE_CONFIDENCE_HIGH",
      description: "Os dois estão ligados à mesma pessoa do cadastro",
    });
  if (same("phone"))
    signals.push({ kind: "phone", confidence: "MERGE_CONFIDENCE_HIGH", description: "Mesmo telefone" });
  if (same("email")) {
    // Both records must have confirmed the address; one confirmation alone gives only medium
    // confidence.
    const isProved = visitor.emailVerified && other.emailVerified;
    signals.push({
      kind: "email",
      confidence: isProved ? "MERGE_CONFIDENCE_HIGH" : "MERGE_CONFIDENCE_MEDIUM",
      description: isProved ? "Mesmo e-mail, confirmado" : "Mesmo e-mail, sem confirmação",
    });
  }
  // A lone first name is too common to count, so the name needs a space.
  if (visitor.name?.includes(" ") && fold(visitor.name) === fold(other.name ?? ""))
    signals.push({ kind: "name", confidence: "MERGE_CONFIDENCE_LOW", description: "Mesmo nome completo" });
  return signals;
}

export function suggestions(context: Context, visitorId: string, most = 5): MergeSuggestionJson[] {
  const visitors = visitorsOf(context);
  const visitor = visitors.get(visitorId);
  const { personId, phone, email, name = "" } = visitor;
  const found = new Map<string, VisitorJson>();
  // Keyed by id, a visitor found by both telephone and e-mail appears once.
  const add = (list: VisitorJson[]) => list.forEach((one) => found.set(one.id!, one));
  for (const match of [personId && { personId }, phone && { phone }, email && { email }])
    if (match) add(visitors.list({ match, limit: 20 }));
  if (name.includes(" ")) add(visitors.list({ main: name, limit: 20 }));
  found.delete(visitorId);
  // The strongest signal decides, not the sum: a shared telephone (3) goes before an unconfirmed
  // e-mail plus name (2 and 1). Candidates without signals must go before the sort, since Math.max
  // of nothing is -Infinity. A limit of 0 becomes 5, and 50 becomes 20.
  return [...found.values()]
    .filter(({ mergedIntoId }) => !mergedIntoId)
    .map((other) => ({ visitor: other, signals: signalsOf(visitor, other) }))
    .filter(({ signals }) => signals.length)
    .sort(
      (a, b) =>
        Math.max(...b.signals.map((one) => weight[one.confidence!])) -
        Math.max(...a.signals.map((one) => weight[one.confidence!])),
    )
    .slice(0, Math.min(most || 5, 20));
}
