/** Gives the sample services their codes for notes, and their taxation. */
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { isOptician } from "../optics/shared/trade.ts";
import { profileIds, sampleProfiles } from "../tax/shared/sampleProfiles.ts";
import { fillCodes, serviceCodeTable } from "./shared/codes.ts";

export const after = ["services", "fiscalProfiles"];

/** Codes by service. Rentals are no services; all others without an entry use the company's default code. */
const nationalCodes: Readonly<Record<string, string>> = {
  S002: "260101",
  S003: "260101",
  S004: "080201",
  S005: "080201",
  S007: "140101",
  S008: "140101",
  S009: "140101",
  S010: "140101",
  S011: "140201",
  S013: "140101",
  S014: "171101",
  S015: "140101",
  S016: "140101",
  S017: "140101",
  S018: "140101",
  S019: "140101",
  S020: "140601",
  S021: "140601",
  S022: "080201",
  S023: "170101",
  S028: "171101",
  S030: "140201",
  HT: "140101",
};

const sample: Sample = (context) => {
  // The sample companies are created before the first start, so fill the codes now.
  fillCodes(context.store);
  const services = context.records(ServicoSchema);
  const table = serviceCodeTable(context);
  for (const service of services.list()) {
    if (service.tributacao?.tributacaoId) continue;
    const row = isOptician(context) ? undefined : table.find(nationalCodes[service.codigo ?? ""] ?? "0");
    const coding = row && {
      codigoServicoId: row.id,
      codigoServicoCodigo: row.codigo,
      codigoServicoNome: row.nome,
      cnaeCodigo: row.cnaes?.[0],
      codigoNbs: onlyNumber(row.nbs?.codigo),
    };
    services.update(
      service.id!,
      {
        ...service,
        tributacao: { tributacaoId: profileIds.services, tributacaoNome: sampleProfiles.services.nome, ...coding },
      },
      { version: false },
    );
  }
};
export default sample;
export const demoOnly = true;
