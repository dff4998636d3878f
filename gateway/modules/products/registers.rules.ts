/** Categories, makers and attributes of variations. */
import type { MessageJsonType } from "@bufbuild/protobuf";
import { CategoriaSchema, CategoriaService, type CategoriaJson } from "#schema/categoria/categoria_pb.js";
import { FabricanteSchema, FabricanteService, type FabricanteJson } from "#schema/fabricante/fabricante_pb.js";
import { ProdutoSchema, type VariationEntryJson } from "#schema/produto/produto_pb.js";
import { VariationSchema, VariationService, type VariationJson } from "#schema/variation/variation_pb.js";
import { inReaderThread } from "../../core/threads.ts";
import { besideColleagues, wholeRecord } from "../../core/colleagues.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { inPieces } from "../../core/pieces.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { demandLiving } from "../../core/uses.ts";
import { storeProduct } from "./storing.ts";

/**
 * What categories and makers have in common, so that one check of names serves both.
 */
interface Named {
  id?: string;
  nome?: string;
}

/**
 * Names that fold to the same text count as equal. The record with the same id is passed over, so
 * that saving a record under its unchanged name is not refused.
 */
function checkName(records: readonly Named[], { id, nome = "" }: Named, what: string, field: string): void {
  // Only the new name is trimmed here, because saveCategory and saveMaker trim names before they
  // store them.
  const taken = records.some((other) => other.id !== id && fold(other.nome!) === fold(nome.trim()));
  if (taken) throw invalid(`Já existe ${what} "${nome.trim()}".`, field);
}

// --- Categories

/** Refuses a category inside itself, which would make an endless menu in the store. */
function checkParent(records: readonly CategoriaJson[], { id, parentId }: CategoriaJson): void {
  // Climbs from parent to parent until a category has none. If B lies in A and A is now to lie in
  // B, the climb from A reaches B, then A itself, and is refused. The limit of steps ends the
  // climb when a circle further up does not include this category; it also refuses more than 21
  // levels above.
  for (let above = parentId, steps = 0; above; steps++) {
    if (above === id || steps > 20)
      throw invalid("Uma categoria não pode ficar dentro dela mesma.", "categoria.parentId");
    // A parent that is not in the list gives undefined, which ends the climb without an error.
    above = records.find((category) => category.id === above)?.parentId;
  }
}

/**
 * Serves creating and updating: with an id it updates that record, without one it creates. All
 * checks come before the write, so a refused category is not written.
 */
function saveCategory(context: Context, categoria: CategoriaJson, id = ""): CategoriaJson {
  const records = context.records(CategoriaSchema);
  const others = records.list();
  // The id given as argument replaces one sent inside the category, so the caller of this function
  // decides which record is written.
  const next = { ...categoria, id, nome: categoria.nome?.trim() };
  checkName(others, next, "a categoria", "categoria.nome");
  checkParent(others, next);
  demandLiving(context, CategoriaSchema, next, records.find(id));
  return id ? records.update(id, next) : records.create(next);
}

/**
 * Reads the stored category, passes it with the sent one through besideColleagues and changed, and
 * saves the result like a new one, so that updates meet the same checks. The rules call it inside
 * a transaction, which keeps reading and writing together.
 */
function updateCategory(
  context: Context,
  { id = "", categoria = {}, updateMask }: MessageJsonType<(typeof CategoriaService.method.update)["input"]>,
) {
  const stored = context.records(CategoriaSchema).get(id || categoria.id || "");
  // Without a mask, besideColleagues gets one for the whole record, while changed below still
  // receives the mask as it was sent, even if undefined.
  const mask = updateMask ?? wholeRecord(CategoriaSchema);
  const sent = besideColleagues(context, CategoriaSchema, stored, categoria, mask);
  return saveCategory(context, changed(CategoriaSchema, stored, sent, updateMask), stored.id);
}

rule(CategoriaService.method.create, ({ categoria = {} }, context) => ({
  categoria: saveCategory(context, categoria),
}));
rule(CategoriaService.method.update, (request, context) => ({
  categoria: context.transaction(() => updateCategory(context, request)),
}));
// The entries are saved one after another, and saveCategory lists the register anew for each. Two
// entries with the same name in one batch therefore meet the check of names.
rule(CategoriaService.method.batchCreateCategoria, ({ requests = [] }, context) => ({
  categorias: context.transaction(() => requests.map(({ categoria = {} }) => saveCategory(context, categoria))),
}));
rule(CategoriaService.method.batchUpdateCategoria, ({ requests = [] }, context) => ({
  categorias: context.transaction(() => requests.map((request) => updateCategory(context, request))),
}));

// --- Makers

function saveMaker(context: Context, fabricante: FabricanteJson, id = ""): FabricanteJson {
  // Works like saveCategory, but makers have no parents, so only the name is checked.
  const records = context.records(FabricanteSchema);
  const next = { ...fabricante, id, nome: fabricante.nome?.trim() };
  checkName(records.list(), next, "o fabricante", "fabricante.nome");
  return id ? records.update(id, next) : records.create(next);
}

function updateMaker(
  context: Context,
  { id = "", fabricante = {}, updateMask }: MessageJsonType<(typeof FabricanteService.method.update)["input"]>,
) {
  const stored = context.records(FabricanteSchema).get(id || fabricante.id || "");
  // The same two uses of the mask as in updateCategory: filled in for besideColleagues, as sent
  // for changed.
  const mask = updateMask ?? wholeRecord(FabricanteSchema);
  const sent = besideColleagues(context, FabricanteSchema, stored, fabricante, mask);
  return saveMaker(context, changed(FabricanteSchema, stored, sent, updateMask), stored.id);
}

rule(FabricanteService.method.create, ({ fabricante = {} }, context) => ({
  fabricante: saveMaker(context, fabricante),
}));
rule(FabricanteService.method.update, (request, context) => ({
  fabricante: context.transaction(() => updateMaker(context, request)),
}));
rule(FabricanteService.method.batchCreateFabricante, ({ requests = [] }, context) => ({
  fabricantes: context.transaction(() => requests.map(({ fabricante = {} }) => saveMaker(context, fabricante))),
}));
rule(FabricanteService.method.batchUpdateFabricante, ({ requests = [] }, context) => ({
  fabricantes: context.transaction(() => requests.map((request) => updateMaker(context, request))),
}));

/** Adds the number of products, which is never stored. */
function withCounts(context: Context, makers: readonly FabricanteJson[]): FabricanteJson[] {
  // Variations are products of their own, so without this condition a shirt in five sizes could
  // count six times.
  const conditions = [{ fieldName: "variation.isVariationChild", value: "true", not: true }];
  // One count grouped by maker serves the whole list, instead of a query for each. Makers without
  // products are missing from the result and get 0 below.
  const counts = context.records(ProdutoSchema).countValues({ fieldName: "fabricanteId" }, { conditions });
  return makers.map((maker) => ({ ...maker, productsCount: counts.get(maker.id!) ?? 0 }));
}

// The generic rule chooses the makers first; the counts are then added to those in its answer.
rule(FabricanteService.method.list, (request, context, generic) => {
  const answer = generic(request);
  return { ...answer, fabricanteList: withCounts(context, answer.fabricanteList ?? []) };
});
rule(FabricanteService.method.get, (request, context, generic) => ({
  fabricante: withCounts(context, [generic(request).fabricante!])[0],
}));

// Refuse if a category with this name was created since.
beforeRestoring(CategoriaSchema, (context, category) =>
  checkName(context.records(CategoriaSchema).list(), category, "a categoria", "categoria.nome"),
);
beforeRestoring(FabricanteSchema, (context, maker) =>
  checkName(context.records(FabricanteSchema).list(), maker, "o fabricante", "fabricante.nome"),
);

// --- Attributes of variations

const filled = (texts: readonly string[] = []) =>
  [...new Map(texts.map((text) => [fold(text.trim()), text.trim()])).values()].filter(Boolean);

/**
 * Trims names and values. Values that fold alike count once, with the last spelling in the place
 * of the first, and empty ones fall out: [" P", "P ", ""] becomes ["P"]. Only order and values of
 * an attribute are kept.
 */
function settleVariation(variation: VariationJson): VariationJson {
  const attributes = Object.entries(variation.attributes ?? {}).map(
    ([name, { values, order }]) => [name.trim(), { order, values: filled(values) }] as const,
  );
  // Tested after trimming, so that a name made of spaces is refused too.
  if (attributes.some(([name]) => !name)) throw invalid("Dê um nome a cada atributo.", "variation.attributes");
  return { ...variation, name: variation.name?.trim(), attributes: Object.fromEntries(attributes) };
}

rule(VariationService.method.create, ({ variation = {} }, _context, generic) =>
  generic({ variation: settleVariation(variation) }),
);
type Attributes = VariationJson["attributes"];

/** Renamed attributes: what was called "Tam" is now "Tamanho". */
function renamedIn(before: Attributes = {}, after: Attributes = {}): Record<string, string> {
  // Names on one side only are the candidates; an attribute that kept its name is never taken for
  // a renamed one.
  const gone = Object.keys(before).filter((name) => !after[name]);
  const added = Object.keys(after).filter((name) => !before[name]);
  return Object.fromEntries(
    gone.flatMap((name) => {
      // Nothing in the request links the old name to the new one, so a shared value has to: "Tam"
      // with P and M gone, "Tamanho" with P, M and G added, gives { Tam: "Tamanho" }. Without a
      // value in common the old attribute counts as removed.
      const next = added.find((other) => after[other]!.values?.some((value) => before[name]!.values?.includes(value)));
      return next ? [[name, next]] : [];
    }),
  );
}

/**
 * Returns the ids of the products made from a template. Those with a parent are left out, because
 * the attribute names to change are in the entries that the parent keeps of its variations.
 */
const findFamilies = inReaderThread("products of a variation template", (context, templateId: string) =>
  Array.from(
    context.records(ProdutoSchema).iterate({ match: { "variation.templateId": templateId } }),
    ({ id, variation }) => (variation?.parentId ? [] : id!),
  ).flat(),
);

/** Renames them in the products too; otherwise the same variation could be created again under the new name. */
const renameAttributes = inPieces(
  "variationNames",
  "Troca de nome nas variações",
  (context, { names }: { names: Record<string, string> }) =>
    (id) => {
      // Each product is read when its turn comes, since it may have changed or gone after the
      // search for families.
      const stored = context.records(ProdutoSchema).find(id);
      if (!stored) return;
      const renamed = ({ attributes = {}, ...entry }: VariationEntryJson): VariationEntryJson => ({
        ...entry,
        attributes: Object.fromEntries(Object.entries(attributes).map(([name, value]) => [names[name] ?? name, value])),
      });
      // The keys of the entries stay; only attribute names change. With { Tam: "Tamanho" }, an
      // entry of Tam "M" and Cor "Azul" becomes Tamanho "M" and Cor "Azul".
      const variations = Object.entries(stored.variations ?? {}).map(([key, entry]) => [key, renamed(entry)]);
      storeProduct(context, stored, { ...stored, variations: Object.fromEntries(variations) });
    },
);

// Works in three stages: the search for products, which has to be awaited and so comes before the
// transaction; the transaction, which saves the template and starts the renaming; and the wait for
// the rest of the renaming.
rule(VariationService.method.update, async ({ id = "", variation = {}, updateMask }, context, generic) => {
  const templates = context.records(VariationSchema);
  const known = templates.get(id || variation.id || "");
  // Only decides whether the search is worthwhile. A missing name may also mean a removed
  // attribute or a field that was not sent; renamedIn settles that later from the saved template.
  const isRenamed = Object.keys(known.attributes ?? {}).some((name) => !variation.attributes?.[name]);
  const families = isRenamed ? await findFamilies(context, known.id!) : [];
  const { answer, rest } = context.transaction(() => {
    // Read again, because other requests may have changed the template during the search.
    const stored = templates.get(known.id!);
    const mask = updateMask ?? wholeRecord(VariationSchema);
    const sent = besideColleagues(context, VariationSchema, stored, variation, mask);
    const updated = generic({ id: stored.id, variation: settleVariation(sent), updateMask });
    // Compares with what was really saved, after trimming and merging, and not with what was sent.
    const names = renamedIn(stored.attributes, updated.variation?.attributes);
    return {
      answer: updated,
      rest: renameAttributes(context, Object.keys(names).length ? families : [], { names }),
    };
  });
  // The answer waits for the products, so a failure in the renaming also fails the request.
  await rest;
  return answer;
});

rule(VariationService.method.list, ({ names = [], active, ...request }, context) => {
  // Conditions are added to those of the filter, not put in their place. Active is compared with
  // undefined because false is a real choice: it asks for the inactive templates.
  const conditions = [
    ...(request.filter?.conditions ?? []),
    ...(names.length ? [{ fieldName: "name", operator: "IN", value: `'${names.join("','")}'` } as const] : []),
    ...(active === undefined ? [] : [{ fieldName: "active", value: String(active) }]),
  ];
  // Ids may come inside the filter or beside it; both lists are joined.
  const ids = [...(request.filter?.ids ?? []), ...(request.ids ?? [])];
  return { variationList: context.records(VariationSchema).list({ ...request.filter, conditions, ids }) };
});
