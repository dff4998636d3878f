/*
 * Assigns the sample profile for withheld ICMS to the drink categories, which must already exist,
 * hence the order after the merchandise.
 */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { profileIds, sampleProfiles } from "./shared/sampleProfiles.ts";

export const after = ["merchandise"];

/** Drinks under tax substitution: the ICMS was paid before they reach the shop. */
const withheld = ["Vinhos e espumantes", "Cachaças e licores", "Cervejas artesanais"];

const sample: Sample = (context) => {
  const categories = context.records(CategoriaSchema);
  const taxation = { tributacaoId: profileIds.withheld, tributacaoNome: sampleProfiles.withheld.nome };
  // Categories are matched by exact name, so renaming one in the samples silently leaves it
  // without this profile.
  for (const category of categories.list())
    if (withheld.includes(category.nome ?? "")) categories.update(category.id!, { ...category, ...taxation });
};
export default sample;
export const demoOnly = true;
