import type { RouteLocationRaw } from "vue-router";
import { messageText } from "@/core/dialogs/messages";
import { BaseService } from "./BaseService";
import type { ErrorRecord } from "./errors";

/** The session of a portal's users, separate from that of the staff. */
export interface PortalSession {
  /** Name of the header with the token. */
  header: string;
  token: () => string;
  /** Deletes the session on this device. */
  end: () => void;
  /** Route of the sign-in, which returns to the given page. */
  loginRoute: (redirect: string) => RouteLocationRaw;
}

/** Makes a portal's calls with its own session, never with one of the staff. If that has ended, the sign-in opens. */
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
        // Ignore a late answer to a call of an earlier session.
        if (token && token === this.session.token()) {
          this.session.end();
          void this.router?.push(this.session.loginRoute(this.router.currentRoute.value.fullPath));
        }
      }
      throw failure;
    }
  }
}
