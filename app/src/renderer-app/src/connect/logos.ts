/** The marks of the apps, where one may be shown. The page never loads a logo from elsewhere. */
import {
  siAirtable,
  siBuffer,
  siCalendly,
  siClickup,
  siGithub,
  siGooglecalendar,
  siGoogledrive,
  siHootsuite,
  siLinear,
  siMiro,
  siNotion,
  siPaypal,
  siSquare,
  siStripe,
  siTodoist,
  siTrello,
} from 'simple-icons';

const MARKS = {
  notion: siNotion,
  todoist: siTodoist,
  trello: siTrello,
  linear: siLinear,
  airtable: siAirtable,
  calendly: siCalendly,
  miro: siMiro,
  clickup: siClickup,
  'google-calendar': siGooglecalendar,
  'google-drive': siGoogledrive,
  github: siGithub,
  stripe: siStripe,
  paypal: siPaypal,
  square: siSquare,
  hootsuite: siHootsuite,
  buffer: siBuffer,
};

const picture = (path: string, hex: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><path fill="#${hex}" d="${path}"/></svg>`)}`;

/** The address of each app's picture. */
export const LOGOS: Readonly<Record<string, string>> = Object.fromEntries(Object.entries(MARKS).map(([id, { path, hex }]) => [id, picture(path, hex)]));
