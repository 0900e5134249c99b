/** The private scheme of HTML files in the docked preview; kept apart because the program's first lines need it. */
export const SCHEME = 'av-preview';

export const PREVIEW_SCHEME = { scheme: SCHEME, privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true } };
