/** A renamed tag is also renamed in the records that have it, and in what chooses records by it, since they store its text. */
import type { DescMessage } from "@bufbuild/protobuf";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProductionCostSchema } from "#schema/productioncost/productioncost_pb.js";
import { ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { CaseSchema } from "#schema/supportcenter/case/case_pb.js";
import { TagSchema, TagService } from "#schema/tag/tag_pb.js";
import type { Context } from "../../core/context.ts";
import { fold } from "../../core/filter.ts";
import { bearsName } from "../../core/names.ts";
import { inPieces } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { renameInSegments } from "../marketing/shared/criteria.ts";

/**
 * Some records store a tag as plain text and others as an object with its colour, so the code
 * below handles both shapes.
 */
type Tag = string | { value?: string; color?: string };
const textOf = (tag: Tag): string => (typeof tag === "string" ? tag : (tag.value ?? ""));

/**
 * Keyed by the type of the tag. A Renaming points into these lists by position: PRODUTO with place
 * 1 means CategoriaSchema.
 */
const bearers: Readonly<Record<string, readonly DescMessage[]>> = {
  PERSON: [PersonSchema],
  PEDIDO: [PedidoSchema],
  PRODUTO: [ProdutoSchema, CategoriaSchema],
  DEAL: [MessageSchema],
  CASE: [CaseSchema],
  PRODUCTION_ORDER: [ProductionOrderSchema],
};

/**
 * Plain values alone: the schema is found again through bearers[kind][place].
 */
interface Renaming {
  kind: string;
  place: number;
  before: string;
  name: string;
}

const rename = inPieces(
  "tagNames",
  "Troca de nome de uma tag",
  (context, { kind, place, before, name }: Renaming) =>
    (id) => {
      const records = context.records(bearers[kind]![place]!);
      const record = records.find(id) as { tags?: Tag[] } | undefined;
      // The record may have been deleted or edited since its id was collected, so the tag is
      // looked for again. Tags are compared folded, not by their exact text.
      if (!record?.tags?.some((tag) => fold(textOf(tag)) === fold(before))) return;
      const tags = record.tags.map((tag) => {
        if (fold(textOf(tag)) !== fold(before)) return tag;
        return typeof tag === "string" ? name : { ...tag, value: name };
      });
      // Remove duplicates: two tags may have the same name now.
      const once = [...new Map(tags.map((tag) => [fold(textOf(tag)), tag])).values()];
      // Of two equal tags, the Map keeps the position of the first and the value of the last.
      // Renaming A to B in [A red, B blue] leaves one B, in blue.
      records.update(id, { ...record, tags: once }, { version: false });
    },
);

/** Production costs are for the products that have one of these tags. */
function renameInCosts(context: Context, before: string, name: string): void {
  const costs = context.records(ProductionCostSchema);
  for (const cost of costs.list({ match: { tagNames: before } })) {
    // These are plain texts, so a Set is enough to join two that became equal: [A, B] with A
    // renamed to B gives [B].
    const tagNames = cost.tagNames!.map((tag) => (fold(tag) === fold(before) ? name : tag));
    costs.update(cost.id!, { ...cost, tagNames: [...new Set(tagNames)] }, { version: false });
  }
}

/** Orders keep the text alone, by which plans find the contracts that they raise. */
bearsName({ of: TagSchema, by: ReadjustmentPlanSchema, at: "criterios.tags[*].id", name: "name" });

rule(TagService.method.update, async (request, context, generic) => {
  // The old name must be read before generic stores the new one, since records can only be found
  // by the text that they still have.
  const { name: before = "", type: kind = "" } = context.records(TagSchema).get(request.id || request.tag?.id || "");
  const { answer, rest } = context.transaction(() => {
    const answer = generic(request);
    const name = answer.tag?.name ?? "";
    // An edit of the colour alone, for example, ends here.
    if (!name || name === before) return { answer, rest: [] };
    // Segments that choose by tag are renamed for persons and orders; other types give undefined
    // and skip this.
    const criteria = { PERSON: "person", PEDIDO: "pedido" }[kind];
    if (criteria) renameInSegments(context, criteria, "tags[*].value", new Map([[before, name]]));
    if (kind === "PRODUTO") renameInCosts(context, before, name);
    const rest = (bearers[kind] ?? []).map((record, place) => {
      // The filter path depends on how the schema stores its tags: objects are searched by their
      // value, plain texts directly.
      const at = record.fields.find(({ jsonName }) => jsonName === "tags")!.message ? "tags[*].value" : "tags";
      const found = context.records(record).iterate({ conditions: [{ fieldName: at, value: before }] });
      // All ids are read before any record is renamed, so the search isn't disturbed by its own
      // changes.
      const ids = Array.from(found as Iterable<{ id?: string }>, ({ id = "" }) => id);
      return rename(context, ids, { kind, place, before, name });
    });
    return { answer, rest };
  });
  // The transaction's callback is synchronous, so the promises are handed out in rest and awaited
  // here. The caller gets the answer once the records are renamed.
  await Promise.all(rest);
  return answer;
});
