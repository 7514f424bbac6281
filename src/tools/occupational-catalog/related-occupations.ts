// Occupation codes that we picked by judgement, by role id. A picked code holds over a title match; it
// counts as one only where that occupation lists the role's title.

export const RELATED_OCCUPATIONS: Readonly<Record<string, readonly [onet: string, noc?: string]>> =
  {
    // Roles whose title is also listed under an occupation of quite another kind.
    'qa-engineer': ['15-1253.00'],
    'sales-agent': ['41-3091.00'],
    'data-analyst': ['15-2051.01', '21223'],
    'business-analyst': ['13-1111.00', '11201'],
    'research-scientist': ['11-9121.00'],
    'forestry--arborist': ['37-3013.00'],
    'skilled-trades--masonry-specialist': ['47-2021.00', '72320'],
    'skilled-trades--building-maintenance-technician': ['49-9071.00', '73201'],
    'wholesale--inventory-controller': ['43-5061.00'],
    'retail--merchandiser': ['13-1022.00'],
    'retail--loss-prevention-analyst': ['33-9099.02'],
    'transportation--dispatcher': ['43-5032.00', '14404'],
    'software--machine-learning-engineer': ['15-2051.00', '21211'],
    'software--cloud-architect': ['15-1299.08'],
    'software--site-reliability-engineer': ['15-1244.00'],
    'software--computer-vision-engineer': ['15-1221.00'],
    'media--publisher': ['27-3041.00'],
    'professional--research-consultant': ['13-1161.00'],
    'sports--equipment-manager': ['39-3091.00'],
    'nonprofit--program-director': ['11-9151.00'],
    'nonprofit--volunteer-coordinator': ['11-9151.00'],
    'science--laboratory-manager': ['11-9121.00'],
    'veterinary--animal-shelter-manager': ['39-1022.00'],

    // Cross-industry roles whose title nobody lists.
    'devops-engineer': ['15-1299.08', '21231'],
    'product-designer': ['15-1255.00', '21233'],
    'social-media': ['27-3031.00', '11202'],
    'customer-success': ['43-4051.00', '64409'],
    secretary: ['43-6014.00', '13110'],
    'legal-research': ['23-2011.00', '42200'],
    'document-controller': ['15-1299.03', '12112'],

    // Officers, and roles that support a licensed profession.
    'executive--chief-executive-officer': ['11-1011.00'],
    'executive--chief-operating-officer': ['11-1011.00'],
    'executive--chief-financial-officer': ['11-3031.00'],
    'executive--chief-information-officer': ['11-3021.00'],
    'skilled-trades--electrician-support': ['47-2111.00', '72200'],
    'skilled-trades--plumber-support': ['47-2152.00', '72300'],
    'skilled-trades--hvac-technician-support': ['49-9021.00', '72402'],
    'skilled-trades--welder-support': ['51-4121.00', '72106'],
    'banking--loan-officer-support': ['13-2072.00'],
    'insurance--insurance-underwriter-support': ['13-2053.00', '12202'],
    'real-estate--real-estate-agent-support': ['41-9022.00', '63101'],
    'legal--paralegal-support': ['23-2011.00', '42200'],
    'healthcare--registered-nurse-support': ['29-1141.00', '31301'],
    'healthcare--pharmacist-support': ['29-1051.00', '31120'],
    'healthcare--dietitian-support': ['29-1031.00', '31121'],
    'social-care--social-worker-support': ['21-1021.00', '41300'],
    'veterinary--veterinarian-clinical-support': ['29-1131.00', '31103'],
  };
