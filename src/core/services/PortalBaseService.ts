import type { RouteLocationRaw } from "vue-router";
import { messageText } from "@/core/dialogs/messages";
import { BaseService } from "./BaseService";
import type { ErrorRecord } from "./errors";

/** How people of a portal are signed in, apart from the staff. */
export interface PortalSession {
  /** Carries the token with each call. */
  header: string;
  token: () => string;
  /** Forgets the session on this device. */
  end: () => void;
  /** The sign-in, which brings back to that page. */
  loginRoute: (redirect: string) => RouteLocationRaw;
}

/** The calls of a portal: with its own people's session, never one of the staff. One that has ended leads to the sign-in. */
export class PortalBaseService extends BaseService {
  private readonly session: PortalSession;

  constructor(session: PortalSession) {
    super({
      getHeaders: (): Record<string, string> => {
        const token = session.token();
        return token ? { [session.header]: token } : {};
      },
    });
    this.session = session;
  }

  override async _executeRequest(
    ...given: Parameters<BaseService["_executeRequest"]>
  ): ReturnType<BaseService["_executeRequest"]> {
    const token = this.session.token();
    try {
      return await super._executeRequest(...given);
    } catch (failure) {
      const record = failure as ErrorRecord;
      if (record.code === "SESSION_EXPIRED") {
        record.message = messageText(record.message);
        // A late answer doesn't end the session that has begun meanwhile.
        if (token && token === this.session.token()) {
          this.session.end();
          void this.router?.push(this.session.loginRoute(this.router.currentRoute.value.fullPath));
        }
      }
      throw failure;
    }
  }
}
