import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { joinCompany } from '../../services/company/index.ts';
import { expectShapes } from '../input.ts';

export function setupCompanyRoutes(app: Express): void {
  app.post('/api/company/member', tellFailuresAs('error'), async (req, res) => {
    const member = expectShapes(req.body, {
      company_id: 'text',
      member_id: 'text',
      member_name: 'text',
      role: 'text',
      device_token: 'text',
      server_url: 'text',
      customer_id: 'text',
      user_id: 'text',
    });
    await joinCompany(member);
    res.json({ success: true });
  });
}
