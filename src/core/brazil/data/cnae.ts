import { getCnae } from "@brazilian-utils/brazilian-utils/get-cnae";

/** What a company with this main activity does; nothing for an unknown code. */
export const cnaeDescription = (code: string): string => getCnae(code)?.description ?? "";
