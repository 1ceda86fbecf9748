import type { EN_WEB } from "../en/web";
import type { Translation } from "../join";

export const NB_WEB: Translation<typeof EN_WEB> = {
  "web.sync.mayBeOutOfDate": "Kan være utdatert",
  "web.sync.updating": "Oppdaterer…",
  "web.sync.lastUpdated": "Sist oppdatert {when}",
  "web.offline.title": "Får ikke kontakt med Mivo på datamaskinen din",
  "web.offline.body":
    "Mivo i nettleseren går via Mivo på datamaskinen din, som ikke er tilkoblet akkurat nå. Sjekk at datamaskinen er på og har nett, at Mivo er åpen der, og at den er tilkoblet under Mivo i nettleseren i Innstillinger. Prøv deretter igjen.",
  "web.offline.lastSeen": "Sist sett {when}",
  "web.connect.title": "Koble til Mivo på datamaskinen din",
  "web.connect.body":
    "Mivo i nettleseren går via Mivo på datamaskinen din, og ingen datamaskin er koblet til denne kontoen ennå. Installer Mivo på datamaskinen din, velg Aktiver nettilgang under Mivo i nettleseren i Innstillinger, og koble til med denne kontoen.",
  "web.connect.check": "Sjekk igjen",
  "web.copy.title": "Får ikke kontakt med Mivo på datamaskinen din",
  "web.copy.body": "Viser det du så sist.",
  "web.copy.placeholder": "Skrivebeskyttet mens Mivo ikke kan nås",
  "web.copy.missing.title": "Samtalen er utilgjengelig",
  "web.copy.missing.body": "Denne samtalen er ikke tilgjengelig før Mivo på datamaskinen din er tilbake.",
};
