import type { AxiosResponse } from "axios";
import type { Call } from "#schema/call.js";
import { AuthService as calls } from "#schema/user/auth_calls.js";
import type { AuthRegisterRequestJson, SignupOrganizationJson } from "#schema/user/auth_pb.js";
import { type CallOptions, ServiceTransport } from "@/core/services/ServiceTransport";
import { OnceKeys } from "@/core/services/once";
import { getDeviceId, getOrgFromDomain } from "@/core/session/device";

/** Where the visitor of a sign-up came from. */
export type SignupTracking = Pick<
  AuthRegisterRequestJson,
  | "utmSource"
  | "utmMedium"
  | "utmCampaign"
  | "utmContent"
  | "utmTerm"
  | "campaignId"
  | "signupSurface"
  | "referrer"
  | "landingPage"
>;

type SignupAnswers = Pick<AuthRegisterRequestJson, "whatsapp" | "employees" | "currentSystem" | "goal">;

type Sent<Answer> = Promise<AxiosResponse<Answer>>;

/** The members that hold something; the server takes an empty text for a value. */
const filled = <Values extends object>(values: Values): Partial<Values> =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value)) as Partial<Values>;

/** The one door to sign-in, sign-up and passwords. Every operation resolves to the HTTP answer. */
export class AuthService extends ServiceTransport {
  /** Codes and links serve once: who got no answer and sends the same again must not read that they are used up. */
  private readonly keys = new OnceKeys();

  /** Sign-up and confirmation go out as plain calls ("post"), without the headers of the gateway. */
  private send<Request extends object, Answer>(
    { path }: Call<Request, Answer>,
    body: NoInfer<Request>,
    verb: "POST" | "post" = "POST",
    options?: CallOptions,
  ): Sent<Answer> {
    return this[verb](path, body, options);
  }

  /** `orgId` is the company chosen on a terminal. A passkey gives its challenge's token and the signed answer. */
  async login(username: string, password: string, captchaToken = "", orgId = "") {
    const machineId = await readMachineId();
    const optional = filled({ captchaToken, machineId, orgId: orgId || getOrgFromDomain() });
    return this.send(calls.login, { username, password, deviceId: getDeviceId(), ...optional });
  }

  async confirmDevice(username: string, code: string) {
    const machineId = await readMachineId();
    const optional = filled({ machineId, orgId: getOrgFromDomain() });
    return this.send(calls.confirmDevice, { username, code, deviceId: getDeviceId(), ...optional });
  }

  resendDeviceCode(username: string) {
    return this.send(calls.resendDeviceCode, { username, deviceId: getDeviceId() });
  }

  /** Signs in with the token of a link. */
  async loginWithToken(token: string) {
    return this.send(calls.tokenLogin, {
      token,
      deviceId: getDeviceId(),
      ...filled({ machineId: await readMachineId() }),
    });
  }

  /** What an administrator decided about this device; the token came with the refusal of the sign-in. */
  getDeviceState(token: string) {
    return this.send(calls.deviceState, { token });
  }

  getPasskeyChallenge(email: string, nativeApp: boolean) {
    return this.send(calls.passkeyChallenge, { email, nativeApp });
  }

  register(
    name: string,
    username: string,
    password: string,
    organization: SignupOrganizationJson,
    revenda: string,
    terms: boolean,
    captchaToken: string,
    segment = "",
    tracking: SignupTracking = {},
    ramoAtividade = "",
    seedData = false,
    answers: SignupAnswers = {},
  ) {
    const account = { name, username, password, organization, revenda, terms, captchaToken };
    const optional = filled({ segment, ...tracking, ramoAtividade, ...answers });
    const request = { ...account, seedData: Boolean(seedData), ...optional };
    // The new company's example data are made before the answer.
    return this.send(calls.register, request, "post", { timeout: 60_000 });
  }

  forgot(username: string) {
    return this.send(calls.forgot, { username }, "post");
  }

  confirmation(username: string, code: string) {
    return this.send(calls.confirmation, { username, code }, "post", {
      once: this.keys.of("confirmation", username, code),
    });
  }

  resendConfirmation(username: string) {
    return this.send(calls.resendConfirmation, { username }, "post");
  }

  /** With the token of an e-mail, or with the current password. */
  changePassword(
    username: string,
    currentPassword: string,
    newPassword: string,
    repeatedNewPassword: string,
    token: string,
  ) {
    const passwords = { currentPassword, newPassword, repeatedNewPassword };
    return this.send(calls.newPassword, { username, ...passwords, token }, "POST", {
      once: this.keys.of("password", username, token),
    });
  }
}

/** Asked for by every sign-in, so the connector's client comes only then. */
async function readMachineId(): Promise<string> {
  const { CorvaneService } = await import("@/core/connector/CorvaneService");
  return new CorvaneService().idDaMaquina();
}
