import { initDb } from '../server/models/db.ts';
import { joinCompany } from '../server/services/company/member.ts';
import { refreshTwins } from '../server/services/twins/twinReplica/index.ts';
import { type CompanyServer, MEMBER } from './companyServer.ts';
import { OFFERS, shareTwins } from './companyTwins.ts';

/** Makes the tests' own process the device of a member who shares the business `twin-1`. */
export async function joinBusiness(company: CompanyServer) {
  const shared = shareTwins(company);
  shared.publish(OFFERS, 'Offers', 'twin-1');
  initDb();
  joinCompany({ ...MEMBER, server_url: company.url });
  await refreshTwins();
  return shared;
}
