/*
 * Lists, fills in and closes the daily sheets of the fuel book. The constructor sets up the CRUD
 * base and shows the litre columns through one common option; the other methods each pass a day or
 * a list request to the server and unwrap its answer. No figure is worked out on this side.
 */
import { LmcService as calls } from "#schema/lmc/lmc_calls.js";
import type { FechaDiaResponseJson, LmcJson, ListRequestJson, PreencheResponseJson } from "#schema/lmc/lmc_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";
import { dayText } from "@/core/money/days";
import { sheetFields } from "./shared/fields";

/** All three decimals: 8.036 litres and 8,036 would look too much alike. */
const litres = { type: "currency-no-symbol" };

/** The fuel book. The server does its sums. */
export class LmcService extends BaseCrudService<LmcJson> {
  constructor() {
    super({
      calls,
      entityKey: "lmc",
      filterModule: "lmc",
      fields: sheetFields,
      findGridColumns: gridColumns(sheetFields, {
        data: { width: 110, calculateCellValue: ({ data = "" }) => dayText(data) },
        numero: { width: 90 },
        produtoNome: { width: "*", minWidth: 160, openRecordLink: true },
        estoqueAbertura: { ...litres, width: 120 },
        totalRecebido: { ...litres, width: 110 },
        vendasDiaQtde: { ...litres, width: 110 },
        estoqueEscritural: { ...litres, width: 120 },
        estoqueFechamento: { ...litres, width: 120 },
        perdaSobra: { ...litres, width: 120, onCard: true },
      }),
      findFilters: [{ name: "main", label: "Consulta por combustível", type: "textbox", width: "400px" }],
    });
    this.setRecord();
  }

  /**
   * Gives each member a start value, and new arrays at each call, so two sheets never share their
   * entries, tanks or sales.
   */
  override getModel(): LmcJson {
    return {
      data: "",
      produtoId: "",
      produtoNome: "",
      entradas: [],
      tanques: [],
      vendas: [],
      estoqueAbertura: 0,
      totalRecebido: 0,
      vendasDiaQtde: 0,
      estoqueEscritural: 0,
      estoqueFechamento: 0,
      perdaSobra: 0,
      observacoes: "",
    };
  }

  /**
   * Returns what the server worked out for one fuel on one day; the record held by this service is
   * not touched here.
   */
  preenche(data: string, produtoId: string): Promise<PreencheResponseJson> {
    return this.call(calls.preenche, { data, produtoId });
  }

  /**
   * Closes by day alone, without naming a fuel. A retry of the same closing should carry the same
   * key.
   */
  fechaDia(data: string, once?: OnceKey): Promise<FechaDiaResponseJson> {
    return this.call(calls.fechaDia, { data }, { once });
  }

  /**
   * Asks for sheets whose `data` equals the day, whatever their fuel; a day without any gives an
   * empty list.
   */
  async doDia(data: string): Promise<LmcJson[]> {
    return (
      (
        await this.call(calls.list, {
          filter: { conditions: [{ fieldName: "data", operator: "EQUALS", value: data }] },
        })
      ).lmcList ?? []
    );
  }

  /**
   * An answer without a response or without data becomes empty text, so callers need not check for
   * undefined.
   */
  async report(listRequest: ListRequestJson, tipoRelatorio = ""): Promise<string> {
    return (await this.call(calls.report, { listRequest, tipoRelatorio })).response?.data ?? "";
  }
}
