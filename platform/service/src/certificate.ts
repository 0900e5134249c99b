/** The service's own authority and certificate. The authority's key is thrown away once it has signed, so it can vouch for nothing else. */
import { X509Certificate } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { generate } from 'selfsigned';

export interface Certificate {
  key: string;
  cert: string;
  /** File to name in NODE_EXTRA_CA_CERTS. */
  caFile: string;
}

const DAY = 24 * 60 * 60 * 1000;

/**
 * Gives the saved certificate while it has more than seven days left. Otherwise authority, key and
 * certificate are all made anew, and a client that holds the old authority has to read `caFile`
 * again.
 */
export async function loadCertificate(folder: string, now = Date.now()): Promise<Certificate> {
  const caFile = join(folder, 'ca.pem');
  const certFile = join(folder, 'certificate.pem');
  const keyFile = join(folder, 'certificate.key');
  try {
    const cert = readFileSync(certFile, 'utf8');
    // Read just to see that it is there: a missing file throws, and everything is made anew.
    readFileSync(caFile);
    if (Date.parse(new X509Certificate(cert).validTo) - now > 7 * DAY) return { key: readFileSync(keyFile, 'utf8'), cert, caFile };
  } catch {
    // First start, or a damaged file: made anew below.
  }
  // Begins a day early, so that a clock that runs a little behind still accepts it.
  const validity = { keyType: 'ec', algorithm: 'sha256', notBeforeDate: new Date(now - DAY), notAfterDate: new Date(now + 365 * DAY) } as const;
  const authority = await generate([{ name: 'commonName', value: 'Agent Vantle development service authority' }], {
    ...validity,
    extensions: [
      { name: 'basicConstraints', cA: true, critical: true },
      { name: 'keyUsage', keyCertSign: true, cRLSign: true, critical: true },
    ],
  });
  const own = await generate([{ name: 'commonName', value: '127.0.0.1' }], {
    ...validity,
    ca: { key: authority.private, cert: authority.cert },
    extensions: [
      { name: 'basicConstraints', cA: false },
      { name: 'keyUsage', digitalSignature: true },
      { name: 'extKeyUsage', serverAuth: true },
      {
        name: 'subjectAltName',
        altNames: [
          { type: 7, ip: '127.0.0.1' },
          { type: 2, value: 'localhost' },
        ],
      },
    ],
  });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(caFile, authority.cert);
  writeFileSync(keyFile, own.private, { mode: 0o600 });
  // Written last: if a first start breaks off before this, the next finds no certificate and
  // begins again.
  writeFileSync(certFile, own.cert);
  return { key: own.private, cert: own.cert, caFile };
}
