/**
 * Credentials of the company's connections. They are encrypted and stored apart, so that no answer, version or export of a
 * connection contains one.
 */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { isSecretField } from "../../../../src/modules/integrations/shared/catalog.ts";
import type { Context } from "../../../core/context.ts";
import { seal, unseal } from "../../../core/vault.ts";

const KIND = "gateway.IntegrationSecrets";

/** Credentials by name: "accessToken", "secretId" and the like, and secret fields of the provider. */
export type Credentials = Record<string, string>;

export function credentialsOf({ store, orgId }: Context, id: string): Credentials {
  const sealed = store.get(KIND, orgId, id)?.data.sealed;
  return typeof sealed === "string" ? (JSON.parse(unseal(store, "credentials", sealed)) as Credentials) : {};
}

export function keepCredentials({ store, orgId }: Context, id: string, credentials: Credentials): void {
  if (Object.keys(credentials).length === 0) store.remove(KIND, orgId, id);
  else store.put(KIND, orgId, { id, data: { sealed: seal(store, "credentials", JSON.stringify(credentials)) } });
}

export const dropCredentials = ({ store, orgId }: Context, id: string): void => store.remove(KIND, orgId, id);

/** The key with which calls to the provider are signed. */
export const keyOf = ({ accessToken, secretId }: Credentials): string => accessToken || secretId || "";

/** Separates the credentials from a sent connection; empty ones change nothing. */
export function partCredentials(record: IntegrationJson): { integration: IntegrationJson; brought: Credentials } {
  const {
    secretId,
    accessToken,
    refreshToken,
    tokenInfo,
    certificateConfig,
    connectionFieldValues = {},
    ...rest
  } = record;
  const token =
    tokenInfo?.accessToken ||
    accessToken ||
    (record.authenticationType === "AUTHENTICATION_TYPE_BEARER" ? record.clientId : "");
  const found: Record<string, string | undefined> = {
    secretId,
    accessToken: token,
    refreshToken: tokenInfo?.refreshToken || refreshToken,
    certificate: certificateConfig?.certificate,
    privateKey: certificateConfig?.privateKey,
    certificatePassword: certificateConfig?.certificatePassword,
  };
  const values: Record<string, string> = {};
  for (const [key, value] of Object.entries(connectionFieldValues)) {
    if (isSecretField(record.service ?? "", key)) found[key] = value;
    else values[key] = value;
  }
  const { accessToken: _token, refreshToken: _refresh, ...tokenFacts } = tokenInfo ?? {};
  const {
    certificate: _file,
    privateKey: _key,
    certificatePassword: _password,
    ...certificateFacts
  } = certificateConfig ?? {};
  return {
    integration: {
      ...rest,
      // Remove a token that was typed into the field for the identifier.
      clientId: rest.clientId && rest.clientId === token ? "" : rest.clientId,
      connectionFieldValues: values,
      ...(tokenInfo && { tokenInfo: tokenFacts }),
      ...(certificateConfig && { certificateConfig: certificateFacts }),
    },
    brought: Object.fromEntries(
      Object.entries(found).flatMap(([name, value]) => (value?.trim() ? [[name, value.trim()]] : [])),
    ),
  };
}
