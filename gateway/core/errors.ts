/** Refusals of the gateway, which server.ts converts into error bodies. */
import { permissionCatalog } from "./permissions.ts";
import type { JsonObject } from "./protoJson.ts";

export interface ErrorDetail {
  /** Text for the user. */
  reason: string;
  message?: string;
  metadata?: Record<string, string>;
}

export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: ErrorDetail[];
  /** Further members of the error body, for answers in the format of an outside service. */
  readonly more: JsonObject;

  constructor(status: number, code: string, message: string, details: ErrorDetail[] = [], more: JsonObject = {}) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
    this.more = more;
  }
}

/** Wrong input. `field` is the path of the member that is wrong, as the caller wrote it. */
export const invalid = (reason: string, field?: string) =>
  new Refusal(400, "INVALID_ARGUMENT", reason, field ? [{ reason, metadata: { field } }] : []);

/** A rejection by an authority: screens know it by its first word. */
export const rejected = (code: string | number | undefined, text: string | undefined) =>
  new Refusal(400, "REJECTED", `Rejeicao ${code}: ${text}`);

/** A document that can't go out yet: names everything that is missing. */
export const inconsistent = (faults: readonly string[]) =>
  new Refusal(
    400,
    "INCONSISTENT",
    faults[0]!,
    faults.map((reason) => ({ reason })),
  );

export const notFound = (message = "Registro não encontrado. Ele pode ter sido excluído por outra pessoa.") =>
  new Refusal(404, "NOT_FOUND", message);

/** Puts the name of the record before a refusal thrown by the work, so that it can be found among thousands. */
export function naming<Result>(record: string, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    throw new Refusal(error.status, error.code, `${record}: ${error.message}`);
  }
}

/** What the work answers, or nothing if it refuses. */
export function unlessRefused<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch (error) {
    if (error instanceof Refusal) return undefined;
    throw error;
  }
}

/** Names the missing permission as in the form of user groups, so that people know what to ask for. */
function withoutPermission(permission?: string): string {
  const missing = permissionCatalog.find(({ code }) => code === permission);
  return missing
    ? `Seu grupo de usuários não tem a permissão "${missing.name}" em "${missing.resource}".`
    : "Você não tem permissão para esta operação.";
}

export const forbidden = (message?: string, permission?: string): Refusal => {
  const reason = message ?? withoutPermission(permission);
  return new Refusal(403, "PERMISSION_DENIED", reason, permission ? [{ reason, metadata: { permission } }] : []);
};

/** Refusal on which the client signs out. */
export const sessionEnded = () => new Refusal(401, "SESSION_EXPIRED", "Invalid Token");

export const unavailable = (what: string) =>
  new Refusal(501, "NOT_AVAILABLE_HERE", `${what} não está disponível neste servidor de demonstração.`);

/** Decodes a part of an address: "%C3%A9" is "é". */
export function decodePart(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    throw invalid("O endereço da chamada não pode ser lido.");
  }
}

/** Several wrong fields at once, in the form that forms show field by field. */
export const validation = (entries: { Message: string; Field?: string }[]) =>
  new Refusal(400, "VALIDATION", JSON.stringify({ Validations: entries }));

/** The message for storage faults that people can mend, such as a full disk. */
export function storageFault(error: unknown): Refusal | undefined {
  const { code = "", errcode = 0 } = error as { code?: string; errcode?: number };
  // The low byte of SQLite's code is the kind of error.
  const kind = errcode & 255;
  if (/^(ENOSPC|EDQUOT)$/.test(code) || kind === 13)
    return new Refusal(
      507,
      "DISK_FULL",
      "O disco do servidor está cheio, e nada foi gravado. Avise quem cuida dele; depois que houver espaço, tente de novo.",
    );
  if (kind === 5)
    return new Refusal(
      503,
      "STORE_BUSY",
      "Outro programa está usando o arquivo de dados do servidor, e nada foi gravado. Tente de novo em instantes.",
    );
  return undefined;
}

/** Why the gateway cannot start, in one sentence for the terminal. */
export class StartFailure extends Error {}
