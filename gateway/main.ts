/** Starts the embedded gateway with the settings of the environment: `node gateway/main.ts`. */
import { once } from "node:events";
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { today } from "../src/core/money/days.ts";
import { StartFailure } from "./core/errors.ts";
import { giveBackAtRest } from "./core/memory.ts";
import { startGateway } from "./gateway.ts";
import { OUTBOX_PATH } from "./core/outbox.ts";
import { readFuelIcms } from "./modules/tax/shared/fuels.ts";
import { firstDayWithoutCbs, readCbs, readFuelRates } from "./modules/tax/shared/rates.ts";

const {
  PORT = "",
  ORBIVA_DATA = "",
  ORBIVA_USER,
  ORBIVA_PASSWORD,
  ORBIVA_CBS,
  ORBIVA_COMBUSTIVEIS,
  ORBIVA_ICMS_COMBUSTIVEIS,
  ORBIVA_DEV,
} = process.env;

/** Each day, since a server may run for months before the year of which the rate is missing. */
function tellOperator(): void {
  const day = firstDayWithoutCbs(today());
  if (!day) return;
  console.log(
    `From ${day} on, companies of the normal regime issue no fiscal notes: add the year's CBS rate in percent to ORBIVA_CBS, as in ${day.slice(0, 4)}=8.8, and start again.`,
  );
}

/** Resolves when the client is built, which the script that started this process does meanwhile. */
const clientBuilt = process.channel && once(process, "message");

try {
  const port = Number(PORT || 3000);
  if (!Number.isInteger(port) || port < 1 || port > 65535)
    throw new StartFailure(`PORT must be a number from 1 to 65535, not "${PORT}".`);
  if (ORBIVA_CBS && !readCbs())
    throw new StartFailure(`ORBIVA_CBS must be a year and its rate in percent, such as 2027=8.8, not "${ORBIVA_CBS}".`);
  if (!readFuelRates())
    throw new StartFailure(
      `ORBIVA_COMBUSTIVEIS must be a year, the beginning of a fuel's code, and its IBS and CBS in reais, such as 2027:3201=0.05/0.45, not "${ORBIVA_COMBUSTIVEIS}".`,
    );
  if (!readFuelIcms())
    throw new StartFailure(
      `ORBIVA_ICMS_COMBUSTIVEIS must be a day and the ICMS of gasoline, diesel and bottled gas in reais from then on, such as 2027-01-01=1.60/1.20/1.50, not "${ORBIVA_ICMS_COMBUSTIVEIS}".`,
    );
  const { address, signIn, close } = await startGateway({
    port,
    dataFolder: ORBIVA_DATA ? resolve(ORBIVA_DATA) : fileURLToPath(new URL("../.data", import.meta.url)),
    email: ORBIVA_USER,
    password: ORBIVA_PASSWORD,
    develop: Boolean(ORBIVA_DEV),
  });
  // Ctrl+C arrives twice, from the terminal and from the script that started this: the second must not interrupt the closing.
  let end: Promise<void> | undefined;
  for (const signal of ["SIGINT", "SIGTERM"] as const)
    process.on(signal, () => void (end ??= close().then(() => process.exit(0))));
  // Print this before anything can fail: the password can't be shown a second time.
  if (signIn) {
    const password = signIn.password
      ? `the password ${signIn.password} (shown only this once)`
      : "the password in ORBIVA_PASSWORD";
    console.log(`Sign in with ${signIn.email} and ${password}.`);
  }
  await clientBuilt;
  if (process.connected) process.disconnect();
  console.log(`Orbiva is ready at ${address}`);
  console.log(`E-mails are not sent; they appear at ${address}${OUTBOX_PATH}`);
  tellOperator();
  setInterval(tellOperator, 24 * 60 * 60 * 1000).unref();
  giveBackAtRest(5000);
} catch (error) {
  console.error(error instanceof StartFailure ? error.message : error);
  process.exit(1);
}
