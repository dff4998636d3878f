/*
 * Issues, cancels, prints and sends boletos, makes remessa files and hands in the text of retorno
 * files. Calls that issue, send or make a file take a key from one OnceKeys store, and a
 * successful cancellation drops the keys for issuing. The badge and origin helpers turn codes into
 * words for the grid. The base class gets columns and filters made from the same vocabulary as the
 * badges.
 */
import type { BoletoJson, BoletoSituacaoJson } from "#schema/boleto/boleto_pb.js";
import { BoletoService as calls } from "#schema/boleto/boleto_calls.js";
import { $showReport } from "@/core/dialogs";
import { answering } from "@/core/dialogs/answering";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { useAppStore } from "@/core/stores/app";
import { bancoIcone } from "./bancoIcone";
import { situacoesBoleto as situacoes } from "./vocabulary";

/**
 * An unknown code is shown as it came, so a state that the vocabulary lacks can still be read.
 */
const situacaoBoletoTexto = (status = ""): string => situacoes[status as BoletoSituacaoJson]?.text ?? status;
export const origemBoletoTexto = (origin = ""): string =>
  ({ CONTAS_RECEBER: "Contas a receber", AVULSO: "Avulso" })[origin] ?? origin;
/**
 * The open states plus PAGO. BAIXADO, CANCELADO and REJEITADO are in neither list, so a new state
 * has to be placed in both by hand.
 */
export const boletosAtivos: readonly string[] = ["EMITIDO", "REMESSA_GERADA", "REGISTRADO", "PAGO"];

/** States in which a boleto can still be paid. */
export const boletosAbertos: readonly string[] = ["EMITIDO", "REMESSA_GERADA", "REGISTRADO"];

/**
 * Maps the icon names used in situacoesBoleto to the classes drawn here. An icon added there needs
 * an entry here too, or the badge is asked for with an undefined icon.
 */
const drawn: Record<string, string> = {
  "fa-file": "ri-file-line",
  "fa-upload": "ri-upload-2-line",
  "fa-check": "ri-check-line",
  "fa-check-double": "ri-check-double-line",
  "fa-ban": "ri-forbid-line",
  "fa-times": "ri-close-line",
  "fa-exclamation": "ri-error-warning-line",
};
export const boletoBadge = (status = ""): string => {
  // An unknown state falls back to the info tone and the plain file icon, while its text remains
  // the raw code.
  const { tone = "info" as const, icon = "fa-file" } = situacoes[status as BoletoSituacaoJson] ?? {};
  return statusBadgeHtml(situacaoBoletoTexto(status), tone, drawn[icon]);
};

/** Saves a file that the server made, byte by byte. */
export function baixaArquivoBoleto(name: string, base64: string): void {
  // atob yields one character per byte, and charCodeAt turns it back into that byte. "4Q=="
  // becomes the single byte 225; a Blob made from the string itself would encode that character as
  // UTF-8, in two bytes, and so change the file.
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  const address = URL.createObjectURL(new Blob([bytes], { type: "text/plain" }));
  const link = Object.assign(document.createElement("a"), { href: address, download: name });
  document.body.append(link);
  link.click();
  link.remove();
  // Comes after the click, which needs the address. Without it the bytes would be held in memory
  // for as long as the page lives.
  URL.revokeObjectURL(address);
}

/**
 * The order matters: BoletoService cuts this list after the second entry to put the customer
 * between the number and the carteira.
 */
export const boletoColumns = [
  { name: "situacao", caption: "Situação", width: 166 },
  { name: "numero", caption: "Número", width: 90, alignment: "right" as const },
  { name: "banco", caption: "Carteira", width: 170 },
  { name: "vencimento", caption: "Vencimento", type: "date", width: 110, onCard: true },
  { name: "valor", caption: "Valor", type: "currency", width: 110 },
];

export class BoletoService extends BaseCrudService<BoletoJson> {
  /**
   * gerar and cancelar must share this store, or forgetting the keys after a cancellation would
   * have no effect on the next issue.
   */
  private readonly keys = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "boleto",
      filterModule: "boleto",
      findGridColumns: [
        ...boletoColumns.slice(0, 2),
        { name: "pessoaNome", caption: "Cliente", width: "*", minWidth: 160, onCard: "title" },
        ...boletoColumns.slice(2),
        { name: "origem", caption: "Origem", width: 140 },
        { name: "remessaNumero", caption: "Remessa", width: 90 },
      ],
      findFilters: [
        { name: "main", label: "Cliente, número ou nosso número", type: "textbox", width: 340 },
        {
          name: "situacao",
          label: "Situação",
          type: "combobox",
          pin: true,
          options: [
            { text: "Todos", value: "" },
            ...Object.entries(situacoes).map(([value, { text }]) => ({ value, text })),
          ],
        },
        { name: "vencimentoGte", label: "Vence de", type: "date" },
        { name: "vencimentoLte", label: "Vence até", type: "date" },
      ],
    });
    this.setRecord();
  }

  styleCell = (field: string, boleto: BoletoJson): string | undefined => {
    if (field === "situacao") return boletoBadge(boleto.situacao);
    if (field === "banco") return bancoIcone(boleto.banco, boleto.carteiraNome);
    // A missing or zero number gives a blank instead of undefined, which here means that the
    // column gets no text from this method.
    if (field === "remessaNumero") return boleto.remessaNumero ? String(boleto.remessaNumero) : " ";
    if (field === "origem") return origemBoletoTexto(boleto.origem);
    return undefined;
  };

  override getModel(): BoletoJson {
    return {};
  }

  /** Nothing for whoever may not see boletos. */
  async listarPorContas(contaIds: string[]): Promise<BoletoJson[]> {
    // Both checks come before the call, so no request is made for an empty selection or a user
    // without the permission. An empty answer becomes an empty list as well.
    if (!contaIds.length || !useAppStore().hasPermission("financeiro.boletos.consulta")) return [];
    return (await this.call(calls.listarPorContas, { contaIds }, { skipDedup: true })).boletoList ?? [];
  }

  gerar(carteiraId: string, contaIds: string[]) {
    // Filed under "issue", the group that cancelar forgets.
    return this.call(calls.gerar, { carteiraId, contaIds }, { once: this.keys.of("issue", ...contaIds) });
  }

  async gerarAvulso(request: {
    carteiraId: string;
    pessoaId: string;
    valor: number;
    vencimento: string;
    descricao: string;
  }): Promise<BoletoJson> {
    const once = this.keys.of("single");
    // May run more than once: mesmaDivida stays undefined until there is an answer to pass. The
    // key is taken outside, so each run carries the same one and the repeat counts as the same
    // request.
    const issue = (mesmaDivida?: boolean) => this.call(calls.gerarAvulso, { ...request, mesmaDivida }, { once });
    const question = { title: "Boleto avulso", yes: "Sim", no: "Não, é outra cobrança" };
    return (await answering("MESMO_DINHEIRO", question, issue, once)).boleto!;
  }

  async cancelar(id: string, motivo: string): Promise<void> {
    await this.call(calls.cancelar, { id, motivo });
    // Reached only if the server accepted the cancellation, since a failed call throws first. It
    // lets the same accounts be issued again under a new key.
    this.keys.forget("issue");
  }

  /** Opens the printed form, from where it can be saved too. */
  async imprimir(boletos: readonly BoletoJson[]): Promise<void> {
    const { response } = await this.call(calls.imprimir, { ids: boletos.map(({ id }) => id!) }, { skipDedup: true });
    // One boleto with number 57 is named "boleto-57"; several share the name "boletos". Each must
    // be saved already, as only ids are sent.
    const name = boletos.length === 1 ? `boleto-${boletos[0]!.numero}` : "boletos";
    $showReport("boleto_impressao", response?.data, undefined, undefined, undefined, name);
  }

  enviar(ids: string[], email: string) {
    // The address is part of the key along with the ids, so sending the same boletos to another
    // e-mail asks for a different key.
    return this.call(
      calls.enviar,
      { ids, email },
      { once: this.keys.ofMessage("send", email, ...ids), timeout: 60_000 },
    );
  }

  async gerarRemessa(carteiraId: string) {
    return (await this.call(calls.gerarRemessa, { carteiraId }, { once: this.keys.of("file", carteiraId) })).remessa!;
  }

  async remessa(id: string) {
    return (await this.call(calls.getRemessa, { id })).remessa!;
  }

  async remessas() {
    return (await this.call(calls.listRemessas, {}, { skipDedup: true })).remessas ?? [];
  }

  lerRetorno(nome: string, conteudo: string) {
    return this.call(calls.lerRetorno, { nome, conteudo }, { skipDedup: true });
  }
}
