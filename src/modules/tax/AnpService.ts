import { AnpService as calls } from "#schema/anp/anp_calls.js";
import type { AnpJson } from "#schema/anp/anp_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { type FindFilter, BaseService, type ListParams } from "@/core/services/BaseService";

const money = new Intl.NumberFormat("pt-BR", { style: "currency", currency: "BRL" });

export const fuelIcms = ({ icmsMonofasico, unidadeMonofasico = "" }: AnpJson): string =>
  Number(icmsMonofasico) ? `${money.format(Number(icmsMonofasico))}/${unidadeMonofasico}` : "—";
export const biodiesel = ({ percentualBiodiesel }: AnpJson): string =>
  Number(percentualBiodiesel) ? `${Number(percentualBiodiesel)}%` : "—";

export class AnpService extends BaseService<AnpJson> {
  override findGridColumns = [
    { name: "codigo", caption: "Código ANP", width: 130 },
    { name: "descricao", caption: "Descrição", width: "*", minWidth: 220 },
    {
      name: "icmsMonofasico",
      caption: "ICMS monofásico hoje",
      width: 190,
      alignment: "right" as const,
      calculateCellValue: fuelIcms,
    },
    {
      name: "percentualBiodiesel",
      caption: "Biodiesel hoje",
      width: 140,
      alignment: "right" as const,
      calculateCellValue: biodiesel,
    },
  ];
  override findFilters: FindFilter[] = [
    { type: "textbox", width: 320, label: "Consulta por código ou descrição", name: "main" },
  ];

  constructor() {
    super();
    this.setRecord();
  }

  override async crudList(filter: ListParams = {}): Promise<AnpJson[]> {
    return (await this.call(calls.list, { filter: filter as FilterJson })).anpList ?? [];
  }

  /** By id or by ANP code. The table is short: it comes whole. */
  override async crudListByIds(ids?: string[]): Promise<AnpJson[]> {
    if (!ids?.length) return [];
    return (await this.crudList({ main: "" })).filter(({ id, codigo }) => ids.includes(id!) || ids.includes(codigo!));
  }

  override async crudGet(id: string): Promise<AnpJson> {
    return ((await this.crudListByIds([id]))[0] ?? null) as AnpJson;
  }

  override getModel(): AnpJson {
    return { id: null, codigo: null, descricao: null } as unknown as AnpJson;
  }
}
