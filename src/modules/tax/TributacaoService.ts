import { TributacaoService as calls } from "#schema/tributacao/tributacao_calls.js";
import type { ListClassificacaoTributariaResponseJson, TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { newProfile, profileFields, withRegimes } from "./shared/profile";

const maps = ["icmsPorUf", "icmsPorRegime", "pisCofinsPorRegime"] as const satisfies (keyof TributacaoJson)[];
const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

export class TributacaoService extends BaseCrudService<TributacaoJson> {
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "tributacao",
      filterModule: "tributacao",
      fields: profileFields,
      findGridColumns: gridColumns(profileFields, {
        nome: { width: "*", minWidth: 240 },
        cfopSaida: { caption: "CFOP", width: 90 },
        icmsAliquota: { width: 130 },
        ipiAliquota: { width: 90 },
        classificacaoTributaria: { caption: "IBS/CBS", width: 110 },
      }),
      findFilters: [{ name: "main", label: "Buscar por nome ou CFOP", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): TributacaoJson {
    return newProfile();
  }

  override mapRecord(record: TributacaoJson): TributacaoJson {
    return withRegimes(record);
  }

  /** Two people may fill in the rates of different states. */
  override changedParts(member: string, record: TributacaoJson, stored: TributacaoJson): string[] | undefined {
    const name = maps.find((map) => map === member);
    const [before, after] = [stored[name!] ?? {}, record[name!] ?? {}] as Record<string, unknown>[];
    return (
      name &&
      [...new Set([...Object.keys(before), ...Object.keys(after)])]
        .filter((key) => !isSame(before[key], after[key]))
        .map((key) => `${name}.${key}`)
    );
  }

  async clona(id: string): Promise<TributacaoJson> {
    return (await this.call(calls.clone, { id }, { once: this.once.of("clone", id) })).tributacao ?? {};
  }

  listaClassificacoes(): Promise<ListClassificacaoTributariaResponseJson> {
    return this.call(calls.listClassificacaoTributaria, {});
  }
}
