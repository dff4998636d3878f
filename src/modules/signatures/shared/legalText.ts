/*
 * Sends legal texts to the server to be previewed, imported, drafted, reviewed or summarised, and
 * hands back answers whose expected parts are filled in. Nothing is kept between calls, so one
 * shared instance serves all callers.
 */
import { LegalTextService as calls } from "#schema/legaldocs/text_calls.js";
import type {
  DraftRequestJson,
  DraftResponseJson,
  ImportTextRequestJson,
  ImportTextResponseJson,
  PreviewRequestJson,
  PreviewResponseJson,
  ReviewNoteJson,
  ReviewRequestJson,
  SuggestClausesRequestJson,
  ClauseSuggestionJson,
  SummarizeRequestJson,
  VariablesResponseJson,
} from "#schema/legaldocs/text_pb.js";
import { BaseService } from "@/core/services/BaseService";

/**
 * Milliseconds: 15 seconds for the answers a user waits for while he edits.
 */
const SHORT = 15_000;
/**
 * Three minutes, for the work on whole texts.
 */
const LONG = 180_000;

/** What the server does with legal texts. It keeps no record. */
class LegalTextOperations extends BaseService {
  async variables(sourceType: string): Promise<Required<VariablesResponseJson>> {
    // The defaults stand before the spread, so that whatever the answer contains replaces them and
    // only absent parts stay empty.
    return { groups: [], formats: [], ...(await this.call(calls.variables, { sourceType }, { timeout: SHORT })) };
  }

  /**
   * Takes the request apart to give each optional part an empty value, so a text can be previewed
   * before a record or parties are chosen.
   */
  async preview({
    blocks,
    sourceType,
    recordId = "",
    values = {},
    parties = [],
    documentId = "",
  }: PreviewRequestJson): Promise<Required<PreviewResponseJson>> {
    return {
      html: "",
      issues: [],
      ...(await this.call(
        calls.preview,
        { blocks, sourceType, recordId, values, parties, documentId },
        { timeout: SHORT, skipDedup: true },
      )),
    };
  }

  async importText(request: ImportTextRequestJson): Promise<Required<ImportTextResponseJson>> {
    return { blocks: [], warnings: [], ...(await this.call(calls.import, request, { timeout: LONG })) };
  }

  async draft(request: DraftRequestJson): Promise<Required<DraftResponseJson>> {
    return { name: "", blocks: [], warnings: [], ...(await this.call(calls.draft, request, { timeout: LONG })) };
  }

  async suggestClauses(request: SuggestClausesRequestJson): Promise<ClauseSuggestionJson[]> {
    // Only the list is handed out, and an answer without one means no suggestions.
    return (await this.call(calls.suggestClauses, request, { timeout: LONG })).suggestions ?? [];
  }

  async review(request: ReviewRequestJson): Promise<ReviewNoteJson[]> {
    return (await this.call(calls.review, request, { timeout: LONG })).notes ?? [];
  }

  async summarize(request: SummarizeRequestJson): Promise<string> {
    return (await this.call(calls.summarize, request, { timeout: 120_000 })).summary ?? "";
  }
}

export const legalText = new LegalTextOperations();
