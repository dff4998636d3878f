/** What a company writes into its DNS so that a host name of its own works. The gateway looks for the same. */
import type { DomainJson } from "#schema/domain/domain_pb.js";

interface DnsRecord {
  type: "TXT" | "CNAME";
  name: string;
  value: string;
  /** What the DNS record is for. */
  purpose: string;
}

export function domainRecords({ hostname = "", verificationToken, dnsTarget }: DomainJson): DnsRecord[] {
  if (!hostname || !verificationToken || !dnsTarget) return [];
  return [
    {
      type: "TXT",
      name: `_orbiva.${hostname}`,
      value: `orbiva-verificacao=${verificationToken}`,
      purpose: "Comprova que o domínio é da empresa",
    },
    { type: "CNAME", name: hostname, value: dnsTarget, purpose: "Leva os visitantes ao sistema" },
  ];
}
