#pragma once
// The dialogs in which agreements are set up. Each stores what the user has confirmed.
#include "Allycore/Agreements.h"

class QWidget;

namespace AllyscoutProfile {

// The project's partners and their agreements; it opens on the partner with that domain.
void AgreementManager(QWidget *owner, int projectId, const QString &domain = {});

// The agreement's id; 0 when cancelled. One with id 0 is added.
int EditAgreement(QWidget *owner, int projectId, const Allycore::TjxPartnerAgreement &agreement);
Allycore::TjxPartnerAgreement NewAgreement(int projectId, const QString &domain); // with the usual terms

void EditUserAgents(QWidget *owner);

enum { hcAgreementManager = 17045, hcAgreement = 17046, hcUserAgents = 17047 }; // help

} // namespace AllyscoutProfile
