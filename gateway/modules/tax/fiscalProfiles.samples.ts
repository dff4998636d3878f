/*
 * Creates the sample tax profiles a company lacks and then points its configuration at the taxed
 * one, creating that configuration if needed.
 */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { MAKER } from "../../core/access/companyState.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { profileIds, sampleProfiles } from "./shared/sampleProfiles.ts";

export const after = ["config"];

/** Makes the profile with normal taxes the company's default, so that every product has taxes. */
const sample: Sample = (context) => {
  if (context.orgId === MAKER) return;
  const profiles = context.records(TributacaoSchema);
  // Fixed ids let a second run find the existing profiles instead of duplicating them.
  for (const [name, id] of Object.entries(profileIds)) {
    if (!profiles.find(id)) profiles.create(sampleProfiles[name as keyof typeof profileIds], id);
  }
  const configs = context.records(ConfigSchema);
  const config = configs.find(context.orgId) ?? { ...newConfig(), nome: context.orgs.get(context.orgId).name };
  // A default that is already set stays.
  if (config.dfe?.tributacaoId) return;
  const dfe = { ...config.dfe, tributacaoId: profileIds.taxed, tributacaoNome: sampleProfiles.taxed.nome };
  // The fallback above exists only in memory, so the store is asked again to choose between update
  // and create.
  if (configs.find(context.orgId)) configs.update(context.orgId, { ...config, dfe });
  else configs.create({ ...config, dfe }, context.orgId);
};
export default sample;
export const demoOnly = true;
