import { ParceiroService as calls } from "#schema/parceiro/parceiro_calls.js";
import type {
  ApresentacaoJson,
  ArquivoJson,
  GrupoContadorJson,
  ParceiroJson,
  PeriodoRequestJson,
  RegistrarRequestJson,
  SpedClienteJson,
} from "#schema/parceiro/parceiro_pb.js";
import type { ContadorJson } from "#schema/config/fiscal_pb.js";
import { calendarDay } from "@/core/filters/datePresets";
import { formatDocument } from "@/core/format/text";
import { addDays, addMonths } from "@/core/money/dueDates";
import { dayText } from "@/core/money/days";
import { PortalBaseService } from "@/core/services/PortalBaseService";
import { type OnceKey, OnceKeys } from "@/core/services/once";
import { getDeviceId } from "@/core/session/device";
import { useParceiroAuthStore } from "./session";

/** Accountants look back: the month that has just ended is the one they work on. */
export const competenciaPadrao = (today = calendarDay()): string =>
  addMonths(`${today.slice(0, 7)}-01`, -1).slice(0, 7);
export const dataInicialPadrao = (today = calendarDay()): string => `${competenciaPadrao(today)}-01`;
export const dataFinalPadrao = (today = calendarDay()): string => addDays(`${today.slice(0, 7)}-01`, -1);
export const dataParaEnvio = (day: string): string => day.slice(0, 10);
export const formataCompetencia = dayText;
export const formataData = dayText;
export const formataCpfCnpj = (text?: string | null): string => formatDocument(text ?? "");

export const loginRoute = (redirect = "") => ({
  path: "/parceiro/login",
  query: redirect && redirect !== "/parceiro" ? { redirect } : {},
});

/** Packing the files of a month takes its time. */
const LONG = 120_000;

/** What an accounting office asks about the companies that it follows. */
export class ParceiroService extends PortalBaseService {
  private readonly once = new OnceKeys();

  constructor() {
    const session = useParceiroAuthStore();
    super({ header: "Parceiro-Token", token: () => session.token, end: () => session.signOut(), loginRoute });
  }

  login = (email: string, senha: string, captchaToken = "") =>
    this.call(calls.login, { email, senha, captchaToken, deviceId: getDeviceId() });
  confirmaDispositivo = (email: string, codigo: string) =>
    this.call(calls.confirmaDispositivo, { email, codigo, deviceId: getDeviceId() });
  abreConvite = (convite: string) => this.call(calls.abreConvite, { convite });
  registrar = (dados: RegistrarRequestJson) => this.call(calls.registrar, dados);
  aceitaConvite = (convite: string) => this.call(calls.aceitaConvite, { convite });
  esqueciSenha = async (email: string, captchaToken: string) =>
    (await this.call(calls.esqueciSenha, { email, captchaToken })).mensagem ?? "";
  redefineSenha = async (token: string, senha: string) =>
    (await this.call(calls.redefineSenha, { token, senha })).mensagem ?? "";

  async logout(): Promise<void> {
    // The user is signed out here even if the server does not answer.
    await this.call(calls.logout, {}).catch((failure: unknown) =>
      console.warn("A sessão não foi encerrada no servidor:", failure),
    );
    useParceiroAuthStore().signOut();
  }

  visaoGeral = (periodo: PeriodoRequestJson) => this.call(calls.visaoGeral, periodo, { timeout: LONG });
  getUso = (periodo: PeriodoRequestJson) => this.call(calls.getUso, periodo, { timeout: LONG });

  listConvites = async () => (await this.call(calls.listConvites, {})).convites ?? [];
  reenviaConvite = async (id: string) =>
    (await this.call(calls.reenviaConvite, { id }, { once: this.once.ofMessage("invite", id) })).mensagem ?? "";
  apresenta = async (empresa: ApresentacaoJson, once: OnceKey) =>
    (await this.call(calls.apresenta, { empresa }, { once })).convite!;
  lembra = async (ids: string[], once: OnceKey) => (await this.call(calls.lembra, { ids }, { once })).enviados ?? 0;

  listContadoresClientes = async (consulta: { main: string }): Promise<GrupoContadorJson[]> =>
    (await this.call(calls.listContadoresClientes, consulta)).grupos ?? [];
  atualizaContadorCliente = (orgId: string, dados: ContadorJson) =>
    this.call(calls.atualizaContadorCliente, { orgId, dados });

  getPerfil = () => this.call(calls.getPerfil, {});
  atualizaPerfil = (perfil: ParceiroJson) => this.call(calls.atualizaPerfil, { perfil });

  listSped = async (competencia: string): Promise<SpedClienteJson[]> =>
    (await this.call(calls.listSped, { competencia })).clientes ?? [];
  baixaSped = (orgId: string, id: string): Promise<ArquivoJson> =>
    this.call(calls.baixaSped, { orgId, id }, { timeout: LONG });
  baixaXmls = (orgId: string, period: PeriodoRequestJson): Promise<ArquivoJson> =>
    this.call(calls.baixaXmls, { orgId, ...period }, { timeout: LONG });
}
