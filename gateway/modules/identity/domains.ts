/** Which company a host name belongs to, and whether its DNS says the same. */
import { DomainSchema, type DomainJson } from "#schema/domain/domain_pb.js";
import { domainRecords } from "../../../src/modules/identity/shared/domainRecords.ts";
import type { Context } from "../../core/context.ts";
import { lookUp } from "./dns.ts";
import type { Store } from "../../core/store.ts";

/** Where the host names of companies lead. */
export const DNS_TARGET = "enderecos.orbiva.example";

interface Owned {
  orgId: string;
  domain: DomainJson;
}

/** The domains of all companies under one host name. */
export const domainsNamed = (context: Context, hostname: string): Owned[] =>
  context.orgs.list().flatMap(({ id: orgId = "" }) =>
    context
      .records(DomainSchema, orgId)
      .list({ match: { hostname } })
      .map((domain) => ({ orgId, domain })),
  );

interface DnsState {
  /** The company has written its token there. */
  isOwn: boolean;
  status: DomainJson["dnsStatus"];
  /** What is missing or wrong, in words for the company; empty: nothing. */
  fault: string;
}

export function inspect(store: Store, domain: DomainJson): DnsState {
  const [proof, address] = domainRecords(domain);
  const isOwn = lookUp(store, "TXT", proof.name).includes(proof.value);
  const [target] = lookUp(store, "CNAME", address.name);
  const status =
    target === address.value
      ? "DOMAIN_DNS_STATUS_OK"
      : target
        ? "DOMAIN_DNS_STATUS_WRONG"
        : "DOMAIN_DNS_STATUS_PENDING";
  const faults = [
    ...(isOwn ? [] : [`O registro TXT de ${proof.name} não foi encontrado com o valor pedido.`]),
    ...(target ? [] : [`O registro CNAME de ${address.name} não foi encontrado.`]),
    ...(status === "DOMAIN_DNS_STATUS_WRONG"
      ? [`O CNAME de ${address.name} aponta para ${target}, e não para ${address.value}.`]
      : []),
  ];
  return { isOwn, status, fault: faults.join(" ") };
}

export interface HostOwner {
  orgId?: string;
  domain?: DomainJson;
  /** The address of a brand that is not in force now. */
  blocked?: true;
}

/** The company that a visitor of this host name is with; nothing for an address of the system itself. */
export function resolveHost(context: Context, host: string): HostOwner | undefined {
  const hostname = host.toLowerCase().replace(/:\d+$/, "");
  if (!hostname) return undefined;
  const known = domainsNamed(context, hostname).find(({ domain }) => domain.status === "DOMAIN_STATUS_ACTIVE");
  if (known) return known;
  const reseller = context.orgs.first({ match: { "revenda.whiteLabel.domain": hostname } });
  if (!reseller) return undefined;
  const isInForce = reseller.revenda!.whiteLabel!.status === "WHITE_LABEL_STATUS_ACTIVE";
  return isInForce ? { orgId: reseller.id } : { blocked: true };
}
