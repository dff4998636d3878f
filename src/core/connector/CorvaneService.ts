import { reactive } from "vue";
import { settings } from "@/core/settings";
import { getBase64 } from "@/core/format/files";
import { type ErrorRecord, errorRecord } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** What the connector says of itself and of the devices at this machine. */
interface ConnectorInfo {
  idDaMaquina: string;
  /** Address of the connector's own panel. */
  painelUrl: string;
  balancaLigada: boolean;
  gavetaDinheiroLigada: boolean;
  /** The NFC-e receipt prints from a PDF. */
  cupomNfcePdf: boolean;
}

/** Answer of the card terminal to one transaction. */
export interface TefResult {
  /** "APROVADA" when the card was charged. */
  statusTransacao: string;
  mensagemOperador: string;
  comprovanteViaUnica?: string;
  comprovanteViaCliente?: string;
  comprovanteViaEstabelecimento?: string;
  codigoAutorizacao: string;
  redeAdquirente: string;
  transacaoId: string;
  codigoControle: string;
}

/** Timeout of the search for a connector, so that signing in on a machine without one is not held up. */
const PROBE_MS = 1_000;
/** Ask again after this time, so that newly started connectors and devices are found without a reload. */
const ASK_AGAIN_MS = 30_000;
const DEVICE_MS = 10_000;
const PRINT_MS = 60_000;
/** Timeout of a card payment: the customer looks for the card and types the password. */
const CARD_MS = 5 * 60_000;

const STORAGE_KEY = "corvane";

const unknown: ConnectorInfo = {
  idDaMaquina: "",
  painelUrl: "",
  balancaLigada: false,
  gavetaDinheiroLigada: false,
  cupomNfcePdf: false,
};

/** The connector's last answer from storage, so that a screen knows its devices at once. */
function remembered(): Partial<ConnectorInfo> {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}") as Partial<ConnectorInfo>;
  } catch {
    return {};
  }
}

function remember(info: ConnectorInfo): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(info));
  } catch {
    // Storage is not available: the next page asks the connector again.
  }
}

// One state for the page, however many service objects there are.
const state = reactive({ ...unknown, ...remembered(), online: false });
let probe: Promise<boolean> | undefined;
let askedAt = 0;

/** The text for the user after a failed call to the connector. */
export function corvaneErrorMessage(failure: unknown): string {
  const { code, message } = (failure ?? {}) as Partial<ErrorRecord>;
  if (code === "NO_RESPONSE")
    return "O Corvane não respondeu a tempo neste computador. Confira se ele está aberto e tente de novo.";
  return message || "Falha na comunicação com o Corvane.";
}

/** True where the connector can run: on Windows, and wherever one has answered. */
export const mayHaveConnector = (): boolean =>
  Boolean(state.idDaMaquina) || /Windows NT/.test(globalThis.navigator?.userAgent ?? "");

/** The connector that runs on the user's machine and reaches its printers, scale, cash drawer and card terminal. */
export class CorvaneService extends ServiceTransport {
  constructor() {
    super({ baseUrl: `${settings.connectorUrl}/api`, getHeaders: () => ({}) });
    void this.verificaConexao();
  }

  get suportado(): boolean {
    return mayHaveConnector();
  }

  get online(): boolean {
    return state.online;
  }

  get painelUrl(): string {
    return state.painelUrl;
  }

  get balancaLigada(): boolean {
    return state.balancaLigada;
  }

  get gavetaDinheiroLigada(): boolean {
    return state.gavetaDinheiroLigada;
  }

  get cupomNfcePdf(): boolean {
    return state.cupomNfcePdf;
  }

  /** Whether a connector answers on this machine; `agora` asks it even if it was asked a moment ago. */
  verificaConexao(agora = false): Promise<boolean> {
    if (!probe || agora || Date.now() - askedAt > ASK_AGAIN_MS) {
      askedAt = Date.now();
      probe = this.probe();
    }
    return probe;
  }

  private async probe(): Promise<boolean> {
    try {
      const { data } = await this.GET("/info", null, { timeout: PROBE_MS });
      // Another program may answer at the same port.
      if (typeof data !== "object") throw new TypeError("No connector");
      const info: ConnectorInfo = { ...unknown, ...data };
      Object.assign(state, info, { online: true });
      remember(info);
    } catch {
      state.online = false;
    }
    return state.online;
  }

  /** Empty where no connector answers. Never rejects: the sign-in waits for it. */
  async idDaMaquina(): Promise<string> {
    return (await this.verificaConexao()) ? state.idDaMaquina : "";
  }

  /** Sends a label layout with its `dados` to the label printer. */
  async imprimeEtiqueta(etiqueta: object): Promise<void> {
    try {
      await this.command("/etiqueta/imprime", etiqueta, PRINT_MS);
    } catch (failure) {
      if ((failure as ErrorRecord).code !== "NO_RESPONSE") throw failure;
      // Keep "com o servidor" in the message: the label dialog then offers the installer.
      throw errorRecord("Falha na comunicação com o servidor de impressão (Corvane) neste computador.", {
        code: "NO_RESPONSE",
      });
    }
  }

  /** Prints a PDF, and after it the receipts of the card terminal. */
  async imprimirPdf(pdf: Blob | string, comprovanteTef: string[] = []): Promise<void> {
    await this.command(
      "/pdf/imprime",
      { pdf: typeof pdf === "string" ? pdf : await getBase64(pdf), comprovanteTef },
      PRINT_MS,
    );
  }

  /** Prints the receipt of an authorised NFC-e from its XML. */
  async imprimeNfce(xml: string, comprovanteTef: string[] = []): Promise<void> {
    await this.command("/nfe/imprime", { xml, comprovanteTef }, PRINT_MS);
  }

  /** The Bluetooth printers that are paired with this machine. */
  async listaImpressorasBluetooth(): Promise<{ endereco: string; nome: string }[]> {
    return (
      (await this.command<{ impressoras?: { endereco: string; nome: string }[] }>("/escpos/impressoras", {}, DEVICE_MS))
        .impressoras ?? []
    );
  }

  /** Sends a finished receipt to a paired printer, or to one in the company's own network. */
  async imprimeBytes(
    printer: { endereco: string } | { host: string; porta: number },
    bytes: Uint8Array,
  ): Promise<void> {
    await this.command("/escpos/imprime", { ...printer, bytes: btoa(String.fromCharCode(...bytes)) }, PRINT_MS);
  }

  /** Weight on the scale; 0 or less if it is empty. */
  async lePeso(): Promise<number> {
    return Number((await this.command<{ peso?: number }>("/balanca/peso", {}, DEVICE_MS)).peso) || 0;
  }

  async abreGaveta(): Promise<void> {
    await this.command("/gaveta/abre", {}, DEVICE_MS);
  }

  /**
   * Charges a card. `documento` is empty for a sale of this system. Under the same `chave` a card is charged once: who
   * asks again after a lost answer gets that answer.
   */
  crt(
    valor: number,
    documento: string,
    tipoCartao: "credito" | "debito",
    financiamento: "estabelecimento",
    parcelas: number,
    chave?: string,
  ): Promise<TefResult> {
    return this.command(
      "/tef/crt",
      { valor, documento, tipoCartao, financiamento, parcelas, ...(chave && { chave }) },
      CARD_MS,
    );
  }

  /** Undoes what was charged under the key and never confirmed; nothing happens where nothing was charged. */
  async desfazTransacaoTef(chave: string): Promise<void> {
    await this.command("/tef/desfaz", { chave }, CARD_MS);
  }

  /** Tells the terminal that the approved transaction was recorded; one that is never confirmed falls back. */
  confirmaTransacoesTef(
    transaction: Pick<TefResult, "transacaoId" | "redeAdquirente" | "codigoControle">,
  ): Promise<{ status: string }> {
    const { transacaoId, redeAdquirente, codigoControle } = transaction;
    return this.command("/tef/confirma", { transacaoId, redeAdquirente, codigoControle }, DEVICE_MS);
  }

  /** Cancels the card transactions of the open sale. */
  async cancelaTodasTransacoesTef(): Promise<void> {
    await this.command("/tef/cancela-todas", {}, CARD_MS);
  }

  /** Cancels the card transaction of a payment, found by its receipt. */
  async cancelaTransacaoTef({ cartaoComprovante }: { cartaoComprovante?: string }): Promise<void> {
    await this.command("/tef/cancela", { cartaoComprovante }, CARD_MS);
  }

  /** Sends a command. Equal commands are never joined: two equal sales are two charges. */
  private async command<Answer = unknown>(path: string, body: object, timeout: number): Promise<Answer> {
    try {
      const { data } = await this.POST(path, body, { timeout, skipDedup: true });
      state.online = true;
      return data as Answer;
    } catch (failure) {
      const { code, timeout: isLate } = failure as ErrorRecord;
      if (code === "NO_RESPONSE") state.online = false;
      throw errorRecord(corvaneErrorMessage(failure), { code, ...(isLate && { timeout: isLate }) });
    }
  }
}
