/** Custom domains of companies, from their registration until they work. */
import { randomBytes } from "node:crypto";
import { DomainSchema, DomainService, type DomainJson } from "#schema/domain/domain_pb.js";
import { domainRecords } from "../../../src/modules/identity/shared/domainRecords.ts";
import { hostnameIn } from "../../../src/modules/identity/shared/hostname.ts";
import { Context } from "../../core/context.ts";
import { writeRecords } from "./dns.ts";
import { DNS_TARGET, domainsNamed, inspect, resolveHost } from "./domains.ts";
import { invalid } from "../../core/errors.ts";
import { defineJob } from "../../core/jobs.ts";
import { clientSettings } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { showOthers } from "../../core/guards.ts";
import { rule } from "../../core/rules.ts";
import { workingConnection } from "../integrations/shared/connections.ts";
import { slugOfStore } from "../store/shared/stores.ts";

const now = () => new Date().toISOString();

/** Checks a domain before it is stored: a valid host name, new to the company, and its target. */
// Users who manage a store may see domains, to choose its address.
showOthers(DomainSchema, {
  permissions: ["sistema.dominio.consulta"],
  members: ["hostname", "usageType", "status", "enabled", "targetRef"],
});

/**
 * Used by create, without an id, and by update, which passes the record's id so that a domain is
 * not taken for its own duplicate. It writes nothing; it returns the domain to store or throws.
 */
function settle(context: Context, domain: DomainJson, id = ""): DomainJson {
  // The name as hostnameIn returns it is compared and stored, not the text as typed, so that two
  // spellings do not pass as two domains.
  const hostname = hostnameIn(domain.hostname);
  if (!hostname) throw invalid("Informe um domínio como loja.suaempresa.com.br.", "hostname");
  if (
    context
      .records(DomainSchema)
      .list({ match: { hostname } })
      .some((other) => other.id !== id)
  ) {
    throw invalid(`O domínio ${hostname} já está cadastrado.`, "hostname");
  }
  if (!domain.usageType || domain.usageType === "DOMAIN_USAGE_TYPE_UNSPECIFIED")
    throw invalid("Escolha para que serve o domínio.", "usageType");
  // A store's domain may still lack a targetRef, and listAvailableDomains then offers it. For
  // other uses the target is the company itself, whatever the request says.
  const isStore = domain.usageType === "DOMAIN_USAGE_TYPE_STORE";
  return {
    ...domain,
    hostname,
    targetType: isStore ? "DOMAIN_TARGET_TYPE_STORE" : "DOMAIN_TARGET_TYPE_ORG",
    targetRef: isStore ? domain.targetRef : context.orgId,
    verificationMethod: "DOMAIN_VERIFICATION_METHOD_DNS_TXT",
  };
}

/** The status of a domain that was not verified yet. */
const unproved = (): DomainJson => ({
  status: "DOMAIN_STATUS_PENDING",
  dnsStatus: "DOMAIN_DNS_STATUS_PENDING",
  sslStatus: "DOMAIN_SSL_STATUS_UNSPECIFIED",
  verificationToken: randomBytes(16).toString("hex"),
  dnsTarget: DNS_TARGET,
  validatedAt: undefined,
  verifiedAt: undefined,
  activatedAt: undefined,
  lastCheckedAt: undefined,
  lastError: "",
  enabled: false,
});

/**
 * Spread over a domain to clear what writeAtProvider noted about the provider, once the user looks
 * after the records himself.
 */
const writtenByHand: DomainJson = {
  provider: "DOMAIN_PROVIDER_UNSPECIFIED",
  providerZoneId: "",
  providerZoneName: "",
  cnameRecordId: "",
  txtRecordId: "",
  proxied: false,
};

/** Writes the DNS records through the company's account at its provider. */
function writeAtProvider(context: Context, domain: DomainJson): DomainJson {
  const domains = context.records(DomainSchema);
  // Without automatic DNS nothing is written to the zone. A filled providerZoneId shows that the
  // records were written automatically before, so those references are cleared; the records
  // themselves stay in the zone.
  if (!domain.autoConfigureDns)
    return domain.providerZoneId ? domains.update(domain.id!, { ...domain, ...writtenByHand }) : domain;
  // Callers run this in their transaction, after storing the domain, so that a refusal here also
  // undoes that.
  if (!workingConnection(context, "cloudflare", domain.integrationId)) {
    throw invalid(
      "Escolha uma conta do Cloudflare que esteja conectada, ou escreva os registros à mão.",
      "integrationId",
    );
  }
  const { zone, ids } = writeRecords(context.store, domainRecords(domain));
  return domains.update(domain.id!, {
    ...domain,
    provider: "DOMAIN_PROVIDER_CLOUDFLARE",
    providerZoneId: zone.id,
    providerZoneName: zone.name,
    cnameRecordId: ids.CNAME,
    txtRecordId: ids.TXT,
  });
}

// The fields of unproved are spread last, so a request cannot create a domain that is already
// verified or active. The domain is stored before its records are written, because writeAtProvider
// updates it by its id.
rule(DomainService.method.create, ({ domain = {} }, context) => ({
  domain: context.transaction(() =>
    writeAtProvider(context, context.records(DomainSchema).create({ ...settle(context, domain), ...unproved() })),
  ),
}));

rule(DomainService.method.update, ({ id, domain: changes = {}, updateMask }, context) => {
  const records = context.records(DomainSchema);
  const before = records.get(id || changes.id || "");
  // The whole merged domain is checked, not only the changes, so an update of one field cannot
  // leave an invalid combination.
  const domain = settle(context, changed(DomainSchema, before, changes, updateMask), before.id);
  const isRenamed = domain.hostname !== before.hostname;
  // A new name loses its verification, which would take a working address off the air without a
  // word.
  if (isRenamed && before.status === "DOMAIN_STATUS_ACTIVE")
    throw invalid("Desative o domínio antes de trocar o endereço.", "hostname");
  // Only these changes affect the DNS records. Any other update leaves the zone untouched.
  const isToWrite =
    isRenamed ||
    (["autoConfigureDns", "integrationId", "proxied"] as const).some((name) => domain[name] !== before[name]);
  return {
    domain: context.transaction(() => {
      // The stored enabled wins over the request's, as switching on and off belongs to the actions
      // below. After a rename unproved comes last and overrides it: the proof was for the old
      // name, so the domain starts again as pending with a new token.
      const stored = records.update(before.id!, { ...domain, enabled: before.enabled, ...(isRenamed && unproved()) });
      return isToWrite ? writeAtProvider(context, stored) : stored;
    }),
  };
});

const off: DomainJson = { status: "DOMAIN_STATUS_INACTIVE", enabled: false };

/** A deleted domain is switched off, so that a restored one is verified again: it may belong to another company by then. */
rule(DomainService.method.delete, (request, context, generic) => {
  const records = context.records(DomainSchema);
  return context.transaction(() => {
    const domain = records.get(request.id!);
    if (domain.status === "DOMAIN_STATUS_ACTIVE") records.update(domain.id!, { ...domain, ...off });
    return generic(request);
  });
});

/**
 * What an action reports to act. Without changes nothing is stored; a failure may carry changes
 * too, so that the user later sees what the check found.
 */
interface Outcome {
  success: boolean;
  message: string;
  changes?: DomainJson;
}

/** Runs an action on a domain, and stores its result. */
function act(context: Context, id = "", action: (domain: DomainJson) => Outcome) {
  const records = context.records(DomainSchema);
  // Failures are returned, not thrown, so the transaction still keeps their findings. It also
  // covers what isTaken writes to other companies' domains.
  return context.transaction(() => {
    const domain = records.get(id);
    const { success, message, changes } = action(domain);
    return { domain: changes ? records.update(id, { ...domain, ...changes }) : domain, success, message };
  });
}

/** The certificate's next status: requested once the host name points here, issued at the next check. */
function certificate({ sslStatus }: DomainJson, isReady: boolean): DomainJson["sslStatus"] {
  // A status never goes back here. A domain without a certificate becomes pending at the first
  // check that finds it ready and issued at the second; while it is not ready, the status stays as
  // it is.
  if (!isReady || sslStatus === "DOMAIN_SSL_STATUS_ISSUED") return sslStatus;
  return sslStatus === "DOMAIN_SSL_STATUS_PENDING" ? "DOMAIN_SSL_STATUS_ISSUED" : "DOMAIN_SSL_STATUS_PENDING";
}

/** Whether another company has verified the host name. If its DNS records are gone, it loses the domain. */
function isTaken(context: Context, { hostname = "" }: DomainJson): boolean {
  const rivals = domainsNamed(context, hostname).filter(
    ({ orgId, domain }) => orgId !== context.orgId && domain.verifiedAt,
  );
  for (const { orgId, domain } of rivals) {
    // One rival whose proof is still in the DNS is enough to refuse the caller.
    if (inspect(context.store, domain).isOwn) return true;
    // Writes to the other company's record, under its orgId. Its verifiedAt is cleared and its
    // token replaced, so it has to publish a new record to win the domain back.
    context
      .records(DomainSchema, orgId)
      .update(domain.id!, { ...domain, ...unproved(), lastError: "O domínio foi validado por outra empresa." });
  }
  return false;
}

rule(DomainService.method.validateDomain, ({ id }, context) =>
  act(context, id, (domain) => {
    const { isOwn, status: dnsStatus, fault } = inspect(context.store, domain);
    // These findings are stored whether the validation succeeds or not.
    const seen: DomainJson = { dnsStatus, validatedAt: now(), lastError: fault };
    if (!isOwn)
      return {
        success: false,
        message: `${fault} Uma alteração no DNS pode levar algumas horas para aparecer.`,
        changes: seen,
      };
    // Must come after the check of isOwn: isTaken may take the domain from another company, which
    // only somebody with a proof of his own may cause.
    if (isTaken(context, domain)) {
      const message = "Este domínio já foi validado por outra empresa.";
      return { success: false, message, changes: { ...seen, lastError: message } };
    }
    // Owning a domain and pointing it here are separate. Validation succeeds with the first alone,
    // and the message then adds what is still wrong.
    const isReady = dnsStatus === "DOMAIN_DNS_STATUS_OK";
    const isNew = domain.status === "DOMAIN_STATUS_PENDING" || domain.status === "DOMAIN_STATUS_ERROR";
    // Validating again keeps the first verifiedAt and the status of an active or inactive domain.
    // It requests a certificate but does not move a pending one on to issued; that is left to
    // check.
    const changes: DomainJson = {
      ...seen,
      verifiedAt: domain.verifiedAt ?? now(),
      status: isNew ? "DOMAIN_STATUS_VERIFIED" : domain.status,
      sslStatus: domain.sslStatus === "DOMAIN_SSL_STATUS_UNSPECIFIED" ? certificate(domain, isReady) : domain.sslStatus,
    };
    const message = isReady ? "Domínio validado." : `O domínio é da sua empresa. ${fault}`;
    return { success: true, message, changes };
  }),
);

const check = (context: Context, id?: string) =>
  act(context, id, (domain) => {
    const { isOwn, status: dnsStatus, fault } = inspect(context.store, domain);
    const isReady = isOwn && dnsStatus === "DOMAIN_DNS_STATUS_OK";
    // An active domain whose records fail goes to error, and returns to active by itself once they
    // are right. Pending, verified and inactive domains keep their status here.
    const isLost = domain.status === "DOMAIN_STATUS_ACTIVE" && !isReady;
    const isBack = domain.status === "DOMAIN_STATUS_ERROR" && isReady;
    // The certificate only moves on for a verified domain, even if the DNS of an unverified one is
    // already right.
    const changes: DomainJson = {
      dnsStatus,
      lastCheckedAt: now(),
      lastError: fault,
      sslStatus: certificate(domain, isReady && Boolean(domain.verifiedAt)),
      status: isLost ? "DOMAIN_STATUS_ERROR" : isBack ? "DOMAIN_STATUS_ACTIVE" : domain.status,
    };
    return { success: isReady, message: fault || "Os registros de DNS estão corretos.", changes };
  });

rule(DomainService.method.checkDomainStatus, ({ id }, context) => check(context, id));

defineJob({
  name: "dominios.conferir",
  description: "Confere os registros de DNS de todos os domínios validados",
  run: ({ store, caller, orgs }) => {
    // Records are read and written by company, so each gets a context of its own, with the job's
    // caller. Domains never verified are skipped, as their records may not exist yet.
    const results = orgs.list().flatMap(({ id: orgId }) => {
      const company = new Context(store, { ...caller, orgId });
      const verified = company
        .records(DomainSchema)
        .list()
        .filter(({ verifiedAt }) => verifiedAt);
      return verified.map(({ id }) => check(company, id));
    });
    const wrong = results.filter(({ success }) => !success).map(({ domain }) => domain.hostname);
    return `${results.length} domínios conferidos. ${wrong.length ? `Com problema: ${wrong.join(", ")}.` : "Nenhum problema."}`;
  },
});

rule(DomainService.method.activateDomain, ({ id }, context) =>
  act(context, id, (domain) => {
    const { isOwn, status: dnsStatus, fault } = inspect(context.store, domain);
    // Nothing is stored here, since a domain that was never validated has no result worth keeping.
    if (!domain.verifiedAt) return { success: false, message: "Valide o domínio antes de ativar." };
    // The DNS is looked up afresh, because the records may have changed since the validation.
    if (!isOwn || dnsStatus !== "DOMAIN_DNS_STATUS_OK")
      return { success: false, message: fault, changes: { dnsStatus, lastError: fault } };
    if (isTaken(context, domain)) return { success: false, message: "Este domínio já foi validado por outra empresa." };
    // Activating does not advance the certificate. After validateDomain has requested it, a run of
    // check must find the domain ready before this passes.
    if (domain.sslStatus !== "DOMAIN_SSL_STATUS_ISSUED") {
      return {
        success: false,
        message: "O certificado ainda não foi emitido. Verifique a situação em alguns instantes.",
      };
    }
    const changes: DomainJson = {
      status: "DOMAIN_STATUS_ACTIVE",
      dnsStatus,
      enabled: true,
      activatedAt: now(),
      lastError: "",
    };
    return { success: true, message: `${domain.hostname} está no ar.`, changes };
  }),
);

// A domain in error counts as active, or check would put it back on the air once its DNS recovers.
// As verifiedAt stays, activateDomain can switch it on again without a new validation.
rule(DomainService.method.deactivateDomain, ({ id }, context) =>
  act(context, id, ({ status, hostname }) =>
    status === "DOMAIN_STATUS_ACTIVE" || status === "DOMAIN_STATUS_ERROR"
      ? { success: true, message: `${hostname} saiu do ar.`, changes: off }
      : { success: false, message: "Este domínio não está ativo." },
  ),
);

/** Finds the company of a host name. Public, so it answers only what a visitor can see anyway. */
rule(DomainService.method.resolveDomain, ({ host = "" }, context) => {
  if (!host.trim()) throw invalid("Diga qual é o endereço.", "host");
  const { orgId, domain } = resolveHost(context, host) ?? {};
  // Only these members leave the server; the verification token and the provider's ids stay out of
  // the public answer.
  const { id, hostname, usageType, targetType, targetRef } = domain ?? {};
  return { found: Boolean(orgId), orgId, domain: domain && { id, hostname, usageType, targetType, targetRef } };
});

rule(DomainService.method.listAvailableDomains, ({ targetType = "DOMAIN_TARGET_TYPE_UNSPECIFIED" }, context) => {
  const isWanted = (domain: DomainJson) =>
    targetType === "DOMAIN_TARGET_TYPE_UNSPECIFIED" || domain.targetType === targetType;
  const domains = context.records(DomainSchema).list();
  // settle gives every domain that is not for a store the company as its target, so those left
  // without one are store domains waiting for a store.
  return {
    domainList: domains.filter(
      (domain) => domain.status === "DOMAIN_STATUS_ACTIVE" && !domain.targetRef && isWanted(domain),
    ),
  };
});

clientSettings.domain = ({ headers }, store) => {
  // The context has no caller, because the host name alone must tell the company, before anybody
  // signs in.
  const { orgId, blocked, domain } = resolveHost(new Context(store), headers.host ?? "") ?? {};
  if (!orgId && !blocked) return undefined;
  // Only a store's domain leads to a store, so only then is there a slug to look up.
  const slug =
    domain?.usageType === "DOMAIN_USAGE_TYPE_STORE" ? slugOfStore(store, orgId!, domain.targetRef) : undefined;
  return { orgId, blocked, usage: domain?.usageType, slug };
};
