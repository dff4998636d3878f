/*
 * Completes the sample optician's sales settings once the glasses have been sold. It looks up the
 * laboratory that the other sample created, because the delivery time is stored under that
 * person's id, and does nothing without a stored configuration.
 */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { LABORATORY } from "./soldGlasses.samples.ts";
import { isOptician } from "./shared/trade.ts";

export const after = ["config", "soldGlasses"];

/** Settings of the sample optician: the responsible person, and the laboratory's usual time. */
const sample: Sample = (context) => {
  const configs = context.records(ConfigSchema);
  const config = configs.find(context.orgId);
  if (!config || !isOptician(context)) return;
  const { id = "" } = context.records(PersonSchema).first({ match: { name: LABORATORY } }) ?? {};
  const terms = {
    oticoResponsavelNome: "Paulo Arantes",
    oticoResponsavelRegistro: "CBOO 2214",
    prazoPadraoDiasUteis: 5,
    diasMontagem: 1,
    prazoLaboratorioDiasUteis: { [id]: 4 },
  };
  // The nested spreads keep the other sales and optician settings; only the fields in the terms
  // are replaced.
  configs.update(context.orgId, {
    ...config,
    vendas: { ...config.vendas, otica: { ...config.vendas?.otica, ...terms } },
  });
};
export default sample;
export const demoOnly = true;
