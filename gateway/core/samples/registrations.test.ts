import { expect, it } from "vitest";
import { registrationWarning } from "../../../src/core/brazil/stateRegistration.ts";
import { sampleRegistration } from "./registrations.ts";

const ufs = "AC AL AM AP BA CE DF ES GO MA MG MS MT PA PB PE PI PR RJ RN RO RR RS SC SE SP TO";

it.each(ufs.split(" "))("finds a valid registration for %s", (uf) => {
  for (const digits of ["00000000000000", "45723174000110", "99999999999999"])
    expect(
      registrationWarning(
        uf,
        sampleRegistration(uf, (length) => digits.slice(0, length)),
      ),
    ).toBe("");
});
