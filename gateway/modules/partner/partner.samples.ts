/** Sample of an accountant with several companies: clients, an invitation, and a request. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PedidoAcompanhamentoSchema } from "#schema/parceiro/parceiro_pb.js";
import { findUser } from "../../core/access/passwords.ts";
import { MAKER } from "../../core/access/companyState.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { grantAccess, inviteAccountant } from "./invitations.ts";
import { profiles, saveProfile } from "./profiles.ts";
import { saveAccountant } from "./shared/followed.ts";

/**
 * Gives the company of the context an accountant, who is looked up by a fixed address. The first
 * run that finds no profile also creates the profile and one request; later runs skip both, so
 * neither is duplicated. Each run that gets past the checks then writes the accountant's data to
 * the company and ends by either inviting the accountant or granting access at once.
 */
export const after = ["config"];
export const demoOnly = true;

const EMAIL = "otavio@rezendecontabil.example";

const sample: Sample = (context) => {
  const { orgId } = context;
  const accountant = findUser(context.store, EMAIL);
  // The config record must exist already, or the company is passed over without an error.
  if (!accountant || orgId === MAKER || !context.records(ConfigSchema).find(orgId)) return;
  if (!profiles(context).find(accountant.id!)) {
    saveProfile(context, accountant, {
      nome: accountant.name,
      crc: "MG-084512/O-3",
      escritorio: "Rezende Contábil",
      telefone: "3133310920",
    });
    // The request is dated three days back, at 86,400,000 milliseconds a day.
    context.records(PedidoAcompanhamentoSchema, "").create({
      parceiroId: accountant.id,
      nome: "Armazém do Vale Ltda",
      cpfCnpj: "04252011000110",
      email: "contato@armazemdovale.example",
      enviadoEm: new Date(Date.now() - 3 * 86_400_000).toISOString(),
    });
  }
  // Spreading contador first keeps the stored fields that are not named here.
  saveAccountant(context, orgId, (contador) => ({
    ...contador,
    nome: accountant.name,
    email: EMAIL,
    crc: "MG-084512/O-3",
    telefone: "3133310920",
  }));
  // Leave the fuel station's invitation open.
  if (/posto/i.test(context.orgs.get(orgId).name ?? "")) inviteAccountant(context, orgId);
  else grantAccess(context, orgId, accountant);
};
export default sample;
