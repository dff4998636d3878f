import { getMunicipalities } from "@brazilian-utils/brazilian-utils/get-municipalities";
import { UtilsMixing } from "../../format/options.ts";

export interface Municipality {
  /** Seven digits, as the IBGE gives them and fiscal documents name them. */
  code: string;
  name: string;
  uf: string;
}

type Uf = Parameters<typeof getMunicipalities>[0];

/** All municipalities, or those of a state, by name. */
export const municipalities = (uf?: string): Municipality[] =>
  (uf ? [{ value: uf }] : UtilsMixing.stateBr).flatMap(({ value }) =>
    getMunicipalities(value as Uf).map(({ code, name, stateCode }) => ({ code, name, uf: stateCode })),
  );
