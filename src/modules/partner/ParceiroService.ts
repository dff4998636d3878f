import { ParceiroService as calls } from "#schema/parceiro/parceiro_calls.js";
import type { ArquivoJson, SpedClienteJson } from "#schema/parceiro/parceiro_pb.js";
import { BaseService } from "@/core/services/BaseService";

/** What an accounting office asks about the companies that it follows. */
export class ParceiroService extends BaseService {
  async listSped(competencia: string): Promise<SpedClienteJson[]> {
    return (await this.call(calls.listSped, { competencia })).clientes ?? [];
  }

  baixaSped(orgId: string, id: string): Promise<ArquivoJson> {
    return this.call(calls.baixaSped, { orgId, id }, { timeout: 60_000 });
  }
}
