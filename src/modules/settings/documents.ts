/** The numbered documents of a company, and where its configuration keeps their defaults. */
import type { CompleteConfig } from "@/core/config/model";
import { environments, mdfeEnvironments } from "./options";

type Fiscal = CompleteConfig["dfe"];

export const documents = [
  { name: "NF-e", member: "nfeConfig", environments },
  { name: "NFC-e", member: "nfceConfig", environments },
  { name: "NFS-e", member: "nfseConfig", environments },
  { name: "CT-e", member: "cteConfig", environments },
  { name: "MDF-e", member: "mdfeConfig", environments: mdfeEnvironments },
] as const satisfies { name: string; member: keyof Fiscal; environments: readonly object[] }[];
