import { NfeService } from "#schema/nfe/service_calls.js";
import type {
  ConfigJson,
  DownloadCertificateResponseJson,
  RequestCertificateDownloadResponseJson,
} from "#schema/config/config_pb.js";
import { ConfigService } from "#schema/config/config_calls.js";
import type { CompanyLookupRecord } from "@/core/kit/company/lookup";
import type { ValidationResult } from "@/core/kit/form/validation";
import { type DateValue, formatDatetime } from "@/core/format/dates";
import { BaseService, type ServiceOptions } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { fillFromLookup } from "./companyLookup";
import { askingForReview } from "./documentReview";
import { type CompleteConfig, completeConfig, newConfig } from "./model";

/** A month may have thousands of notes to pack. */
const PATIENCE = 120_000;

export interface ConfigValidator {
  validate: () => boolean | ValidationResult | Promise<boolean | ValidationResult>;
  /** Resolves once lookups have finished searching for what was typed. */
  settle?: () => Promise<void>;
}

/** The answer's body; a proxy between page and server may leave none. */
function bodyOf<Body>(answer: { data?: Body } | null | undefined): Body {
  if (!answer?.data) throw errorRecord("Resposta inválida do servidor");
  return answer.data;
}

/** The company's configuration, read and saved as a whole; the gateway merges in what others have saved meanwhile. */
export class OrgConfigService extends BaseService<CompleteConfig> {
  private readonly once = new OnceKeys();
  /** Validation of the screen's form, set by the screen; an invalid form is not sent. */
  declare formValidation?: ConfigValidator;

  constructor(options?: ServiceOptions) {
    super(options);
    this.setRecord();
  }

  override getModel(): CompleteConfig {
    return completeConfig(newConfig());
  }

  override setModel(record: ConfigJson): void {
    completeConfig(record);
  }

  async loadConfig(orgId?: string): Promise<CompleteConfig> {
    const { path } = ConfigService.get;
    const { config } = bodyOf(await this.GET(orgId ? `${path}/${encodeURIComponent(orgId)}` : path));
    this.setRecord(config);
    return this.record;
  }

  /** Saves the configuration. Answers with the stored record, or nothing if the form is invalid. */
  async saveConfig(): Promise<CompleteConfig | undefined> {
    try {
      await this.formValidation?.settle?.();
      const verdict = await this.formValidation?.validate();
      if (verdict === false || (typeof verdict === "object" && !verdict.isValid)) return undefined;
      this.setRecord(await this.sendRecord());
      return this.record;
    } catch (error) {
      console.error("Erro ao salvar configuração:", error);
      throw error;
    }
  }

  /** Saves the settings, the outgoing mail's among them. No mail is sent, so success does not prove that the mail server accepts them. */
  async testSmtp(): Promise<{ success: true }> {
    try {
      await this.sendRecord();
      return { success: true };
    } catch (error) {
      console.error("Erro ao testar SMTP:", error);
      throw error;
    }
  }

  private async sendRecord(): Promise<CompleteConfig> {
    const send = (acceptsReview: boolean) =>
      this.POST(ConfigService.set.path, { config: this.record, ...(acceptsReview && { acceptsReview }) });
    return bodyOf(await askingForReview(send)).config;
  }

  /** Fills empty fields of the record from a company lookup. */
  preencheDadosDoCnpj(lookup: Partial<CompanyLookupRecord>): void {
    fillFromLookup(this.record, lookup);
  }

  /** Has a code sent by e-mail, against which the certificate can be downloaded. */
  requestCertificateDownload(): Promise<RequestCertificateDownloadResponseJson> {
    return this.call(ConfigService.requestCertificateDownload, {});
  }

  downloadCertificate(code: string): Promise<DownloadCertificateResponseJson> {
    return this.call(ConfigService.downloadCertificate, { code });
  }

  /** Sends the fiscal documents of the days from the first to the last, both whole, to an e-mail address. */
  async enviarXmls(email: string, firstDay: DateValue, lastDay: DateValue): Promise<void> {
    const dataInicial = formatDatetime(firstDay, "YYYY-MM-DDT00:00:00.000-03:00");
    const dataFinal = formatDatetime(lastDay, "YYYY-MM-DDT23:59:59.000-03:00");
    const once = this.once.ofMessage("xmls", email, dataInicial, dataFinal);
    await this.call(NfeService.enviaXmlsPeriodo, { email, dataInicial, dataFinal }, { once, timeout: PATIENCE });
  }

  /** Whether the tax office's service of this kind answers. */
  async getWsStatus(tipo: string): Promise<{ record: { online?: boolean } }> {
    return { record: await this.call(NfeService.getWsStatus, { tipo }) };
  }
}
