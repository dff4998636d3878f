/** What criteria of segments may ask: the filter fields of people and of their purchases. */
import { loadFilterFields } from "@/core/filters/catalog";
import type { FilterCatalogField } from "@/core/filters/conditions";
import type { CriteriaField } from "@/core/filters/criteria";
import { isDateType } from "@/core/filters/display";
import { useAppStore } from "@/core/stores/app";
import { daysPassed, SALES, WITHOUT_SALE } from "./criteria";

/**
 * Only modules whose permission the user holds are asked for their fields; the order here is the
 * order of the groups in the result.
 */
const modules: { module: string; group: string; permission: string }[] = [
  { module: "person", group: "Pessoas", permission: "cadastros.pessoa.consulta" },
  { module: SALES, group: "Vendas", permission: "vendas.pedido.consulta" },
];

/** Filled once the fields have been loaded. */
export let segmentCriteriaFields: CriteriaField[] = [];
/**
 * Holds the promise and not just its result, so that calls made during a load share it. Only the
 * latest company is kept: going from A to B and back to A loads three times.
 */
let loading: { org: string; fields: Promise<CriteriaField[]> } | undefined;

const toCriteriaField = (
  module: string,
  group: string,
  { fieldName, label, fieldType, values, lookupComponent }: FilterCatalogField,
): CriteriaField => ({
  module,
  group,
  field: fieldName ?? "",
  label: label || fieldName,
  fieldType,
  values,
  lookupComponent,
});

/**
 * The tags of people are one field of the catalog, known by its path; `load` moves it to the front
 * under a shorter label.
 */
const isTags = ({ module, field }: CriteriaField) => module === "person" && field === "tags[*].value";

async function load(): Promise<CriteriaField[]> {
  const store = useAppStore();
  // The catalogs load side by side, yet the lists keep the order of `modules`. If one fails, the
  // whole load fails.
  const lists = await Promise.all(
    modules
      .filter(({ permission }) => store.hasPermission(permission))
      .map(async ({ module, group }) => {
        const catalog = await loadFilterFields(module);
        if (!catalog) throw new Error("Os campos para critérios não puderam ser carregados.");
        return catalog.conditions
          .filter(({ viewOnly }) => !viewOnly)
          .map((field) => toCriteriaField(module, group, field));
      }),
  );
  const fields = lists.flat();
  const tags = fields.find(isTags);
  // Criteria relative to today, such as "há mais de 90 dias", for each field with a date.
  const passed = fields
    .filter(({ fieldType }) => isDateType(fieldType))
    .map((field): CriteriaField => ({
      module: field.module,
      group: field.group,
      field: daysPassed(field.field),
      label: `${field.label} há mais de … dias`,
      fieldType: "INT",
      operators: ["GT"],
    }));
  // Stands for no field of the catalog, so it is built by hand, and offered only if there are
  // fields of sales.
  const lost: CriteriaField = {
    module: SALES,
    group: "Vendas",
    field: WITHOUT_SALE,
    label: "Sem comprar há mais de … dias",
    fieldType: "INT",
    operators: ["GT"],
  };
  // Tags come first and are taken out of their old place, so they appear once. The day counts come
  // last: a date field `x` labelled "Cadastro" also yields `diasDesde(x)`, "Cadastro há mais de …
  // dias".
  return [
    ...(tags ? [{ ...tags, label: "Tags" }] : []),
    ...fields.filter((field) => !isTags(field)),
    ...(fields.some(({ module }) => module === SALES) ? [lost] : []),
    ...passed,
  ];
}

/** Loaded once for each company; a failure is forgotten, so that the next call tries again. */
export function loadSegmentCriteriaFields(): Promise<CriteriaField[]> {
  const org = useAppStore().currentOrg.id ?? "";
  if (loading?.org === org) return loading.fields;
  const own = {
    org,
    fields: load().then(
      (fields) => {
        // If the company changed meanwhile, `loading` is another object, and this late result must
        // not replace the fields of the new one. The caller who asked for it still gets it.
        if (loading === own) segmentCriteriaFields = fields;
        return fields;
      },
      (error) => {
        if (loading === own) loading = undefined;
        throw error;
      },
    ),
  };
  // Runs before either callback above, since promise callbacks wait for the current code to
  // finish; their comparison with `own` relies on that.
  loading = own;
  return own.fields;
}
