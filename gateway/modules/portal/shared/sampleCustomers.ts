/** Sample customers who can sign in to the portal, with the first user's password. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { newConfig } from "../../../../src/core/config/model.ts";
import type { Credential } from "../../../core/access/passwords.ts";
import { Context } from "../../../core/context.ts";
import type { Store } from "../../../core/store.ts";
import { accounts, createAccount, setPassword } from "../accounts.ts";

/** Gives a haulier access to his trucks at the sample station. */
function openFleet(context: Context): void {
  // Takes one agreement and treats the person it belongs to as the haulier. An organisation
  // without agreements is left untouched.
  const [agreement] = context.records(ConvenioSchema).list({ limit: 1 });
  const owner = agreement?.pessoaId ? context.records(PersonSchema).find(agreement.pessoaId) : undefined;
  // An existing account for this person ends the work, so running it again adds no second one.
  if (!owner || accounts(context).exists({ match: { personId: owner.id } })) return;
  const config = context.records(ConfigSchema).find(context.orgId) ?? newConfig();
  // The portal is switched on only if it was off, and then other portal settings are kept. A
  // portal already open keeps its own login message.
  if (!config.portalSettings?.enabled) {
    const settings = {
      ...config.portalSettings,
      enabled: true,
      loginMessage: "Acompanhe os abastecimentos da sua frota.",
    };
    // A configuration without an id has not been stored yet, so it is created under the
    // organisation's id instead of updated.
    if (config.id) context.records(ConfigSchema).update(context.orgId, { ...config, portalSettings: settings });
    else context.records(ConfigSchema).create({ ...config, portalSettings: settings }, context.orgId);
  }
  createAccount(context, owner, { email: "frota@cliente.example", status: "active" });
}

/**
 * For each organisation the fleet account is created first, so that it is among the active
 * accounts that then get the credential. Accounts in another status get no password here.
 */
export function openSampleCustomers(store: Store, credential: Credential): void {
  for (const { id: orgId } of new Context(store).orgs.list()) {
    const context = new Context(store, { orgId });
    openFleet(context);
    for (const { id = "" } of accounts(context).list({ match: { status: "active" } }))
      setPassword(context, id, credential);
  }
}
