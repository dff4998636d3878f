/*
 * Handles links between cases, suggestions of other cases of the same contact, and the channels
 * for a reply. A link is stored on both cases, so linking and unlinking each change two records.
 * The suggestions leave out whatever is already linked or dismissed, so those changes shorten that
 * list.
 */
import { CaseService, type CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { changeCase, getCase } from "./cases.ts";
import { sameContact } from "./contacts.ts";
import { replyChannels } from "./sending.ts";

const { method } = CaseService;

/**
 * Copies these fields as they are at the time of linking; linking again takes a new copy.
 */
const refTo = ({ id, number, channelOrigin }: CaseJson) => ({ id, number, channelOrigin });
const without = ({ linkedCases = [] }: CaseJson, id?: string) => linkedCases.filter((link) => link.id !== id);

rule(method.link, ({ caseId, linkedCaseId }, context) => {
  const [item, other] = [getCase(context, caseId), getCase(context, linkedCaseId)];
  if (item.id === other.id) throw invalid("Um atendimento não se vincula a si mesmo.", "linkedCaseId");
  // Filtering out the old entry first keeps links unique: linking the same pair twice replaces the
  // entry on both sides.
  return {
    case: changeCase(context, item.id!, { linkedCases: [...without(item, other.id), refTo(other)] }),
    linkedCase: changeCase(context, other.id!, { linkedCases: [...without(other, item.id), refTo(item)] }),
  };
});

rule(method.unlink, ({ caseId, linkedCaseId }, context) => {
  const [item, other] = [getCase(context, caseId), getCase(context, linkedCaseId)];
  return {
    case: changeCase(context, item.id!, { linkedCases: without(item, other.id) }),
    linkedCase: changeCase(context, other.id!, { linkedCases: without(other, item.id) }),
  };
});

rule(method.listSameContact, ({ caseId }, context) => {
  const item = getCase(context, caseId);
  const known = new Set([...(item.dismissedSuggestionIds ?? []), ...(item.linkedCases ?? []).map(({ id }) => id)]);
  return { cases: sameContact(context, item).filter(({ id }) => !known.has(id!)) };
});

rule(method.dismissSameContact, ({ caseId, otherCaseId = "" }, context) => {
  const item = getCase(context, caseId);
  // Stored on this case only: the other case may still suggest this one.
  return {
    case: changeCase(context, item.id!, {
      dismissedSuggestionIds: [...new Set([...(item.dismissedSuggestionIds ?? []), otherCaseId])],
    }),
  };
});

rule(method.listReplyChannels, ({ caseId }, context) => ({
  channels: replyChannels(context, getCase(context, caseId)),
}));
