/*
 * Exposes merging of cases and of visitors: merge, undo, and reading the audit records. A merge
 * returns the id of its audit record, and that id is what a later revert needs. The work itself is
 * done by the imported functions; the handlers add permission checks, paging and the shape of the
 * answer.
 */
import { CaseMergeAuditSchema, CaseMergeService } from "#schema/supportcenter/case/merge_pb.js";
import { VisitorMergeAuditSchema, VisitorMergeService } from "#schema/supportcenter/visitor/merge_pb.js";
import { rule } from "../../core/rules.ts";
import { mergeCases, mergeVisitorsOf, revertCaseMerge, revertVisitorMerge, tellVisitorMerge } from "./merging.ts";
import { suggestions } from "./sameVisitor.ts";

/**
 * Drops missing and empty ids, so that a list call without them returns the records of all cases
 * or visitors instead of matching an empty value.
 */
const given = (match: Record<string, string | undefined>) =>
  Object.fromEntries(Object.entries(match).filter(([, value]) => value));

rule(CaseMergeService.method.merge, (request, context) => {
  // Merging the visitors along with the cases needs a further permission, demanded before anything
  // is changed.
  if (request.mergeVisitors) context.demand("atendimento.visitante.altera");
  const { id, interactionsMigratedCount, revertWindowUntil, visitorMergeAuditId } = mergeCases(context, request);
  return { auditId: id, interactionsMigratedCount, revertWindowUntil, visitorMergeAuditId };
});
rule(CaseMergeService.method.revert, ({ auditId = "", reason }, context) => {
  // Undoing a case merge that also merged visitors needs the same permission as making it; the
  // audit record tells whether it did.
  if (context.records(CaseMergeAuditSchema).get(auditId).visitorMergeAuditId)
    context.demand("atendimento.visitante.altera");
  revertCaseMerge(context, auditId, reason);
  return { success: true };
});
rule(CaseMergeService.method.list, ({ filter = {}, targetCaseId, sourceCaseId }, context) => {
  const query = { ...filter, match: given({ targetCaseId, sourceCaseId }) };
  const records = context.records(CaseMergeAuditSchema);
  // The default of 50 comes before the spread, so a limit in the caller's filter replaces it.
  return { caseMergeAuditList: records.list({ limit: 50, ...query }), totalCount: records.count(query) };
});
rule(CaseMergeService.method.get, ({ id = "" }, context) => ({
  caseMergeAudit: context.records(CaseMergeAuditSchema).get(id),
}));

rule(VisitorMergeService.method.suggest, ({ visitorId = "", maxResults }, context) => ({
  suggestions: suggestions(context, visitorId, maxResults),
}));
rule(VisitorMergeService.method.merge, ({ targetId = "", sourceId = "", ...choices }, context) =>
  context.transaction(() => {
    // The merge and its announcement share one transaction, so a failure in the second does not
    // leave the first behind alone.
    const audit = mergeVisitorsOf(context, targetId, sourceId, choices);
    tellVisitorMerge(context, audit);
    const { id, casesMigratedCount, revertWindowUntil } = audit;
    return { auditId: id, casesMigratedCount, revertWindowUntil };
  }),
);
rule(VisitorMergeService.method.revert, ({ auditId = "", reason }, context) => {
  revertVisitorMerge(context, auditId, reason);
  return { success: true };
});
rule(VisitorMergeService.method.list, ({ filter = {}, targetVisitorId, sourceVisitorId }, context) => {
  // The match built here replaces one given in the filter.
  const query = { ...filter, match: given({ targetVisitorId, sourceVisitorId }) };
  const records = context.records(VisitorMergeAuditSchema);
  return { visitorMergeAuditList: records.list({ limit: 50, ...query }), totalCount: records.count(query) };
});
rule(VisitorMergeService.method.get, ({ id = "" }, context) => ({
  visitorMergeAudit: context.records(VisitorMergeAuditSchema).get(id),
}));
