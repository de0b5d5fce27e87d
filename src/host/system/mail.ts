// Sends a message through a parent's own mail provider. The account comes with each request and is kept nowhere.

import type { mailSend } from '../../shared/bridge/mail-send';
import type { Handlers } from '../../shared/bridge/table';
import { attempt } from '../core/failures';
import type { Host } from '../core/host';

const SUBMISSION = 587;
const ENCRYPTED_FROM_START = 465;

/** `ca` is a certificate to trust beside the usual authorities. */
export function mailChannels({ settings }: Pick<Host, 'settings'>, ca?: string): Handlers<typeof mailSend> {
  const hosts = new Map(Object.entries(settings.smtpHosts));

  return {
    'email:send': ({ smtp, from, to, subject, html, text, attachments = [] }) =>
      attempt(async () => {
        if (!smtp) throw new Error('Kinhaven needs your mail provider’s server and your account with it.');
        const { host, user, pass } = smtp;
        const port = smtp.port || SUBMISSION;
        const { createTransport } = await import('nodemailer');
        const isEncrypted = port === ENCRYPTED_FROM_START;
        const transport = createTransport({
          host,
          port,
          secure: isEncrypted,
          requireTLS: !isEncrypted,
          auth: { user, pass },
          ...(ca && { tls: { ca } }),
        });
        const { messageId, response } = await transport.sendMail({
          from,
          to,
          subject,
          html,
          text,
          attachments: attachments.map(({ content, ...attachment }) => ({
            ...attachment,
            content: content instanceof Uint8Array ? Buffer.from(content) : content,
          })),
        });
        return { messageId, response };
      }),

    'email:smtp-settings'({ email }) {
      const domain = email.split('@')[1]?.toLowerCase() ?? '';
      return { host: hosts.get(domain) ?? `smtp.${domain}`, port: SUBMISSION };
    },
  };
}
